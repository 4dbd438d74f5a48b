/** Refusals of the settings and secrets routes. */
export const settings = {
  badModule: '设置模块名不对：只能用小写字母、数字和连字符。',
  modelsElsewhere: '模型设置请用 /api/models。',
  badSecret: '密钥名不对：只能用字母、数字、下划线、点和连字符，最长 128 个字符。',
  noEncryptionKey: '没有加密密钥，不能保存密钥：演示模式下不保存，请在正式模式（WORKSPACE_MODE=live）下使用。',
  tooLarge: '这组设置太大了（上限 64 KB）。',
}
