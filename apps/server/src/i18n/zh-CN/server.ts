/** Errors, labels and results of the server's own routes and services. */
export const server = {
  // Sign-in, sessions, signed links, limits and the request pipeline
  accessKeyWrong: '访问密钥不对。',
  signIn: '请先登录墨萤。',
  sessionExpired: '登录已过期，请重新登录。',
  linkExpired: '文档链接已过期，请刷新工作区。',
  linkInvalid: '访问链接无效。',
  tooManyRequests: '请求太频繁了，请过一分钟再试。',
  tooManySignIns: '登录尝试太多了，请过一分钟再试。',
  originNotAllowed: '不接受来自这个来源（Origin）的请求。',
  requestTooLarge: '请求太大了：PDF 不能超过 10 MB。',
  chatTooLarge: '这个对话太长了，发不出去。请新开一个对话。',
  badRequest: '请求数据格式不对。',
  noSuchRoute: '没有这个接口。',
  mediaSignatureNeeded: '媒体链接需要有效签名',
  requestFailed: '请求失败了。请检查服务器设置后再试。',
  databaseUnavailable:
    '数据库打不开，可能是磁盘满了或不能写入。数据文件夹请留着，不要删除：腾出空间后再启动，里面的内容多半都还在。',

  // Server-owned routes and chat set-up
  commandsFromAgent: '命令只能由同学提出，不能直接创建。',
  draftNotFound: '找不到这份草稿。',
  choosePdf: '请选择一个 PDF 文件。',
  uploadedByYou: '你上传的',
  chatSetup: '还没有配置模型：请设置模型和服务商的 API key，或一个可用的 AG-UI 地址，再开始对话。',

  // Google sign-in
  googleCallbackIncomplete: 'Google 返回的登录信息不完整，请重新连接。',
  googleCancelledPage: '<h1>已取消连接 Google</h1><p>可以回到墨萤了。</p>',
  googleConnectedPage: '<h1>Google 已连接</h1><p>回到墨萤刷新一下工作区就能用了。</p>',
  noEncryptionKey: '没有设置 TOKEN_ENCRYPTION_KEY，无法保存或读取 Google 登录信息。',
  googleNotConfigured: '要连接 Google，需要先设置 GOOGLE_CLIENT_ID、GOOGLE_CLIENT_SECRET 和 TOKEN_ENCRYPTION_KEY。',
  googleChanged: 'Google 登录状态变了或已断开，请重新连接。',
  googleSignInExpired: 'Google 登录超时了，请重新连接。',
  googleSignInFailed: 'Google 没能完成登录，请重新连接。',
  googleNoGmailRead: 'Google 没有授予读取 Gmail 的权限，请重新连接。',
  googleSessionExpired: 'Google 登录已过期，请重新连接。',
  googleAccountChanged: 'Google 账号或连接已经变了，请重新准备这个操作。',
  googleChangedDuringRefresh: '刷新登录时 Google 账号变了或已断开，请重新连接。',
  googleRevokeFailed: '已在本机断开。Google 那边撤销授权失败，请到 Google 账号设置里移除墨萤的访问权限。',

  // Workspace: mail, attachments and integrations
  mailThreadNotFound: '找不到这个邮件会话。',
  attachmentRefInvalid: '附件引用无效。',
  attachmentNotFound: '找不到这个附件，请刷新当前账号的收件箱。',
  attachmentNotPdf: '邮件里只有 PDF 附件能直接取出来。别的附件，请用户先在邮箱里下载到你用的那台电脑上，再从那里打开。',
  persistentSessions: '持久会话',
  pdfDownloads: 'PDF 下载',
  adapterAvailable: '可用集成适配器',
  writeAccessNeeded: '请先在「连接」页开启 Google 写入权限，再批准。',
  calendarReviewOutdated: '这次日历审批创建得太早，没有核对日程版本。请重新准备一次审批。',

  // Approvals
  connectGoogleFirst: '请先连接 Google，再准备这个操作。',
  actionLoadFailed: '准备好的操作读取失败了。',
  actionNotFound: '找不到这个操作。',
  actionElsewhere: '这项审批不是本对话的，在这里撤不了，卡片还在：请用户在卡片上拒绝。',
  proposalChanged: '这个操作的内容变了，请打开最新的审批再决定。',
  resumeTaskFirst: '请先继续这个任务，再批准这个操作。已取消的任务不能执行。',
  reviewExpired: '这次审批已过期，请重新发起。',
  googleDisconnectedApprove: 'Google 已断开，请重新连接后再批准这个操作。',
  googleAccountChangedApprove: 'Google 账号或连接已经变了，请为当前连接的账号重新准备这个操作。',
  executionFailed: '执行失败。',
  // The subject goes in unchanged and at full length, so an empty one gives 发送「」. The three titles
  // below treat the event's title in the same way.
  sendTitle: (subject: string) => `发送「${subject}」`,
  deleteEventTitle: (title: string) => `删除「${title}」`,
  createEventTitle: (title: string) => `新建「${title}」`,
  updateEventTitle: (title: string) => `修改「${title}」`,
  readyForReview: '等你审批',
  declined: '已拒绝，没有做任何改动',
  approved: '已批准，开始执行',

  // Results of mail and calendar writes
  savedLocalMail: (id: string) => `已存入本地已发送邮件 · ${id}`,
  removedLocalEvent: '已从本地日历删除',
  // The id comes last, after a middle dot, and stays readable however long it is. The Gmail and
  // Google Calendar results below keep the same shape.
  savedLocalEvent: (id: string) => `已存入本地日历 · ${id}`,
  gmailSent: (messageId: string) => `Gmail 已发送 · ${messageId}`,
  calendarDeleted: (eventId: string) => `已删除 Google 日历日程 · ${eventId}`,
  // Builds one line from up to four parts. `start` and `lastDay` are shown as given, so the caller
  // formats them. Passing `lastDay` is what marks the event as all-day, and it must be the last
  // day itself, not the day after. `guests` is only compared with 0, and the number isn't shown.
  // For example, ('e1', 2, '2026-12-28', '2026-12-29') gives 已保存到 Google 日历，2026-12-28，全天，最后一天是
  // 2026-12-29，已通知参加人 · e1. With no guests and no `lastDay`, just the start and the id remain.
  calendarSaved: (eventId: string, guests: number, start: string, lastDay?: string) =>
    `已保存到 Google 日历，${start}${lastDay ? `，全天，最后一天是 ${lastDay}` : ''}${guests > 0 ? '，已通知参加人' : ''} · ${eventId}`,

  // The model string of the MODEL setting
  invalidModelString: (model: string) =>
    `模型写法「${model}」不对。请写成「openai/gpt-5」「anthropic/claude-sonnet-4.5」或「google/gemini-2.5-pro」这样的形式。`,
  // `hint` follows the closing full stop directly, so it has to be a whole sentence, such as the
  // text of `gatewayHint`, or '' for none. The text names the model before the provider, the
  // reverse of the parameter order. Both are strings, so the type checker won't notice a swap.
  unknownProvider: (provider: string, model: string, hint: string) =>
    `「${model}」里的服务商「${provider}」不认识。支持 openai、anthropic、google（gemini）。${hint}`,
  // Puts `openai/` before the name exactly as it was given: 'my-model' becomes openai/my-model,
  // and 'a/b' becomes openai/a/b.
  gatewayHint: (model: string) => `如果是 OPENAI_BASE_URL 网关上的模型，请写成「openai/${model}」。`,

  // Choice panels
  choicesNeedOption: '新的选项面板至少要有一个选项。',
  readMailFirst: '先读过引用的邮件，再给出选项。',
  // The address stands at the very end, after the colon, so that no punctuation can be taken for a
  // part of it.
  readSourceFirst: (url: string) => `先读过来源网页再做对比：${url}`,
  sourceTitleMissing: (url: string) => `来源标题在网页原文里找不到：${url}`,
  labelMissing: (label: string) => `对比项的标题在来源原文里找不到：${label}`,
  // For an item that has no detail at all. `detailMissing` is for one that has a detail which the
  // source's text doesn't contain.
  detailNeeded: (label: string) => `对比项至少要有一条来自原文的细节：${label}`,
  // Names the item by its label and not the detail that failed, so an item with several details
  // doesn't show which of them was refused.
  detailMissing: (label: string) => `对比项的细节在来源原文里找不到：${label}`,
  choicesFailed: '选项没能准备好，请重试。',
  choicesThreadUnavailable: '选项记录暂时不可用。',
  choicesSuperseded: '之前的选项已经被新的替换了。',
  choicesBusy: '选项记录改动太频繁，请重试。',
  choicesUnavailable: '之前的选项已经不可用或被替换了。',
  optionCount: '选项要有 1–12 个，而且不能重复。',
  comparisonSources: '对比的每个选项都要有来源。',
  multipleNeedsClarification: '只有 clarification 面板可以多选。',
  comparisonNeedsZov: '这里没有带来源的对比卡，control 请用 clarification。',
  supersededByNewer: '这组选项已经被更新的回复替换了。',
  otherConversation: '这个选项属于另一个对话。',
  choiceOutdated: '这个选项已经不可用或过期了。',
  optionUnavailable: '这个选项不可用。',
  choicesReplaced: '这组选项已经被替换了。',
  alreadySelected: '已经选了另一个选项。',
  choiceChanged: '这个选项已经变了。',

  // Replies of the Zov decision model
  zovUnexpectedControl: 'Zov 返回了意外的面板类型。',
  zovNoControls: 'Zov 没有可用的面板类型。',
  zovInvalid: 'Zov 返回的结果格式不对。',
  zovBadScoreIds: 'Zov 返回的结果格式不对：打分的选项和给出的选项对不上。',
  zovBadScore: 'Zov 返回的结果格式不对：有选项的分数缺了或不是 0–3。',
  zovBadAnswers: 'Zov 返回的结果格式不对：没有答案。',
  zovBadControl: 'Zov 返回的结果格式不对：面板类型或把握度不对。',
  zovRetry: 'Zov 没能评估这些选项，请重试。',
  zovUnavailable: 'Zov 暂时不能评估这些选项。不要重试，直接用文字回答用户。',
}
