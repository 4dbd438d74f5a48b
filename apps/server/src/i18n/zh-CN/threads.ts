/**
 * Holds the wording for conversations, including the notes that tell the model what became of a
 * stopped or interrupted step. The map feeds `approvalSettled`.
 */
const approvalOutcomes = new Map([
  ['succeeded', '已执行'],
  ['denied', '未批准'],
  ['withdrawn', '已撤回'],
])

export const threads = {
  notFound: '找不到这个对话。',
  running: '这个对话正在回复，请等它结束或先停止再操作。',
  mainUnavailable: '主对话暂时无法打开，请稍后再试。',
  emptyMessage: '要追加的消息不能为空。',
  historyUnavailable: '读取对话记录失败，这条消息没有发出，请稍后再试。',
  runFailed: '这一轮回复出错停下了，请再试一次。',
  interrupted: '这一步做到一半时程序重启了，没有做完。',
  mayHaveRun: '已经发出去了，可能已经做了，先看一眼再决定要不要重做。',
  didNotRun: '没有执行。',
  /** `withMessage`: the next turn was started by a message of the user's own. */
  stoppedByUser: (withMessage: boolean) =>
    withMessage
      ? '（系统提示：用户点了停止，叫停了上面那条请求。没做完的部分，包括已经发出去的步骤，都不要再做或重做，除非用户这次明确再要。直接回应用户下面这句话。）'
      : '（系统提示：用户点了停止，叫停了上面那条请求。没做完的部分，包括已经发出去的步骤，都不要再做或重做，除非用户之后明确再要。）',
  // A status without an entry, such as 'expired', gives the neutral 审批已有结果, so the raw code isn't
  // shown here.
  approvalSettled: (title: string, status: string) => `${title}：${approvalOutcomes.get(status) ?? '审批已有结果'}。`,
  continuationUnavailable: '这次审批的来源对话已不可用，未继续执行。',
  invalidUpdate: '只能修改对话的名称或归档状态。',
}
