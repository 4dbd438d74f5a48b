/**
 * Names the model roles for the user and supplies the messages for missing or unusable model
 * settings, along with notes that stand in for content a model could not get. The keys here must
 * cover the roles that `roleNotConfigured` accepts.
 */
const ROLES = { chat: '对话', task: '后台任务', summary: '摘要和整理', search: '网页搜索', vision: '看图' }

/** Model settings, and what the model loop adds to tool results. */
export const models = {
  // `detail` sits in mid-sentence and a full stop follows it, so pass it without one.
  badStatePatch: (detail: string) => `状态补丁没有应用：${detail}。请先看当前状态，只改已有的路径，或用 add 新建。`,
  stateTooLarge: '状态太大，没有更新。请只在状态里放页面要用的少量数据。',
  callCut:
    '这次调用没有执行：内容太长，超过了模型一次能输出的长度，参数被截断了。写文件时，先写好开头，再用命令往后加；写文件的工具和 present_content 每次都会换掉整份内容，不会接着加。别的调用不要拆开，把内容写短。',
  unheard: '用户看不到你刚才写的话。其中有要告诉用户的，就用 send_message 发出去；没有就直接结束。',
  /** The chat shows it as it is. */
  tooLong: '内容比当前模型一次能读的长。请分成几段发，或者换一个窗口更大的模型。',
  notConfigured: '还没有配置模型。请在设置里添加一个模型档案；还没保存过模型设置时，也可以在启动时设置环境变量 MODEL。',
  // Shows the role twice, as a name and as its identifier: `vision` gives
  // `看图还没有模型。请在模型设置里给它（vision）选一个。`
  roleNotConfigured: (role: 'chat' | 'task' | 'summary' | 'search' | 'vision') =>
    `${ROLES[role]}还没有模型。请在模型设置里给它（${role}）选一个。`,
  // `keyRef` is the reference to the key, not its value; this text is shown.
  missingKey: (profile: string, keyRef: string) =>
    `模型档案「${profile}」没有可用的 API key（${keyRef}）。请在设置里填写 key 后再试。`,
  duplicateId: '模型档案的 id 不能重复。',
  unknownRole: '用途（chat / task / summary）必须指向已存在的模型档案。',
  keyRefNotAllowed: 'API key 只能引用以 _API_KEY 结尾的环境变量（如 env:OPENAI_API_KEY），或已保存的密钥 secret:<id>。',
  keyNotForSamples: '演示模式下谁都能登录，所以不能保存使用环境变量密钥（env:…）的模型档案。',
  imageOmitted: '[图片已省略：当前模型没有开启看图。以下只保留文字结果。]',
  fileOmitted:
    '[用户附了一个不是图片的文件，它到不了你这里，你没有看到：照实告诉用户。PDF 请他传到「文件」里，别的请他把内容粘贴过来。]',
  imageRefused:
    '[图片已省略：模型服务没有接受它。可能是当前模型看不了图，也可能是图太大或格式不对。你现在看不到这张图，说到它时照实告诉用户。]',
  toolImagesFollow: '[图片见下一条消息]',
  toolImages: '上面工具结果里的图片：',
}
