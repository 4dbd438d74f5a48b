/**
 * Supplies the Chinese wording around classmates, the agents a user can talk to: why one can't be
 * deleted, how they are listed in a prompt, and what a model reads when work is handed on. Texts
 * that need a name, title or run id are functions, which only build a string and look nothing up.
 * Roster lines take their running work as finished `rosterDoing` entries, whose run id lets the
 * model send additions to that work.
 */
export const agents = {
  defaultName: '墨萤',
  defaultDescription: '你的默认同学',
  notFound: '找不到这位同学。',
  defaultKept: '默认同学墨萤不能删除，可以改名字和人设。',
  busy: '这位同学还有没做完的任务，先取消或等它做完再删除。',
  busyCommand: '这位同学还有在后台运行的命令。先在对话里让它取消，或等命令跑完，再删除。',
  busyMonitor: '这位同学还在监视网页，先在「目标」里停掉它的监视，再删除。',
  removing: '这位同学正在删除。',
  tooMany: (limit: number) => `最多 ${limit} 位同学，先删掉不用的再新建。`,
  copyName: (name: string) => `${name}（副本）`,
  runTitle: (classmate: string, title: string) => `${classmate}：${title}`,
  runNoText: '做完了，没有留下文字结果',
  // An empty `detail` leaves out its colon too, because `detail && …` then yields the empty text
  // itself.
  runModelRefused: (detail: string) =>
    `这位同学的模型现在用不了${detail && `：${detail}`}。重派也一样，要请用户到模型设置里检查它的密钥和账户余额。`,
  runMayHaveDone: (title: string) => `${title}：可能已经执行，先核实，不要直接重做。`,
  runNotConnected: '需要的服务没有连上：连接卡已取消或过期。',

  // The identity block of a system prompt.
  rosterSelf: (name: string) => `你是${name}，用户在墨萤里的一位同学（助手）。你的名字和 id：`,
  identity: '你的名字以这份同学资料为准，记忆里的任何称呼都不会改变你是谁，用户的名字和你的名字要分清。',
  rosterOthers: '其他同学：',
  persona: '用户给你写的人设（说话的语气和关注的事照它来）：',

  // The roster attached to a turn; `doing` holds one `rosterDoing` entry for each running hand-off.
  rosterNow: '现在的同学（send_to_agent 的 agentId 从这里挑）：',
  rosterLine: (name: string, id: string, doing: readonly string[]) =>
    doing.length > 0 ? `- ${name}（${id}，在做）：${doing.join('；')}` : `- ${name}（${id}，空闲）`,
  rosterSelfLine: (name: string, id: string, doing: readonly string[]) => {
    // Running work doesn't rule out another hand-off to oneself, so the offer in the next line
    // follows in both states.
    const state = doing.length > 0 ? `另一个你在做：${doing.join('；')}` : '可以派给自己'
    return `- 你自己：${name}（${id}，${state}）。派给自己，就是另开一个你，在单独的对话里做`
  },
  rosterDoing: (title: string, runId: string, waiting: boolean) =>
    `${title}（runId：${runId}${waiting ? '，在等用户点审批卡或连接卡，你不要另做一遍' : ''}）`,

  // Stands in the roster's place in a turn that does such work. The name tells whom a secret would reach.
  sentToYou: (sender: string) =>
    `这件活是${sender}交给你的，你的最后一条回复会带回给${sender}看，卡片带不过去：把要带回的内容完整写在里面，前面说过的也要写。`,

  // Hand-offs.
  sendReceipt: (name: string) =>
    `已经交给${name}，会在它自己的对话里做，结果会自己回到这里。这只是回执，不是结果：不要等，不要查，也不要替它说结果。`,
  steerReceipt: (name: string) => `${name}会收到这些话，打断手上这一步，带着补充接着做。结果会自己回来，不用等。`,
  // An empty `name` turns into "这件活", so the sentence keeps a subject.
  notRunning: (name: string) =>
    `${name || '这件活'}已经不在做了，这些话没有传过去。要继续，就用 send_to_agent 派一件新活，不要带 runId，在 message 里请那一位先用 search_conversations 查清上次做到哪里。现在各位同学的情况见 classmates。`,
  notHandedOn:
    '这个 runId 不是交给同学的活，这些话没有传过去。它要是后台任务，中途加不了话：不要另派一件一样的，等结果回来再改；用户不想等，就请用户在工作卡上停掉它，再重新派。',
  // Trimmed, so that exactly one blank line parts the user's addition from the instruction after
  // it.
  steerPrompt: (text: string) =>
    `【主大脑补充】${text.trim()}\n\n把这条补充考虑进去，从你做到的地方接着做，不要从头再来。`,
}
