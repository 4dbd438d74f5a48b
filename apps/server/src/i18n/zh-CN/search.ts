/** Failures of web search. */
export const search = {
  timedOut: '网页搜索超过 45 秒没有结果，已停止。',
  slow: '超过 45 秒没有回来',
  failed: (reason: string) => `网页搜索失败：${reason}`,
  // `||` rather than `??` is needed here: an empty reason also becomes 未知原因, so the brackets never
  // stay blank.
  queryFailed: (query: string, reason: string) => `搜索「${query}」失败（${reason || '未知原因'}）`,
  dropped: (count: number) => `有 ${count} 条结果格式不对，已略去。`,
  invalid: '搜索服务返回的内容格式不对。',
  tooLarge: '搜索结果超过 1 MB，已放弃。',
}
