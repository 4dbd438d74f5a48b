/**
 * Words the outcome of background work for two readers: short lines for the user, and instructions
 * for the agent in the turn that a result wakes. In that turn the user sees only what goes through
 * `send_message`, so the wake texts turn on whether to call it or to end quietly. `wake` serves
 * work the user handed over; `wakeQuiet` serves routines and watches, where the original wording
 * in `routinePrompt` decides.
 */
export const proactive = {
  // Outcomes of background work, as the user reads them.
  succeeded: (title: string, text: string) => (text ? `「${title}」做完了：${text}` : `「${title}」做完了。`),
  // Expects a reason in `text`; only `succeeded` has a form without one.
  failed: (title: string, text: string) => `「${title}」没做成：${text}`,
  waitingInput: (title: string, text: string) => `「${title}」需要你补充：${text}`,
  waitingApproval: (title: string) => `「${title}」等你确认：在对话里的审批卡片上确认后才会继续。`,
  more: '……（点工作卡看完整结果）',
  // Ends in a colon: the outcomes are meant to follow.
  many: (count: number) => `${count} 件事有结果了：`,

  // The turn that a result wakes up.
  wakeTitle: '后台带回的结果',
  wake: [
    '先读下面的结果，需要的话接着做，做完就收尾。这些是你之前接下的活带回的结果。',
    '这一轮里，用户只看得到你用 send_message 发出的内容，看不到你的回复正文、工具结果和思考。',
    '结果确实是新的而且相关，或者用户说过有结果要告知，就用 send_message 说。用户看不到后台，所以开头要点明是哪件事，不要只说「它」「那个」；讲要点，不要贴原文；用户要的就是写好的文字时，整篇给出。',
    '结果已经过时、不相关、处理过了或者是重复的，而且没有人在等，就不调用 send_message，直接结束这一轮。',
    '几件事只回来了一部分时，不要汇报进度，也不要说还在等：要么现在把这一件说了，要么等齐了一起说；其余的回来时会自己叫醒你。',
    '结果还不够用，就接着做，不要问用户要不要再查。',
  ].join('\n'),
  wakeQuiet: [
    '先读下面的结果，需要的话接着做。它们都来自你自己的定时任务或网页监视，没有人要求这时候听汇报，所以按当初设这件事时说好的方式来：定时任务的原话在 routinePrompt 里，先读它，再决定说不说、怎么说。',
    '这一轮里，用户只看得到你用 send_message 发出的内容。',
    '有真正的变化、新的可用结果，或者用户必须知道的实际障碍，就用 send_message 发一条有用的消息。',
    '没有变化、没有新东西或者还在等，就不调用 send_message，直接结束这一轮；不要发只是说还在等的消息。该盯的事继续盯着。',
    '原话是提醒用户做某件事的，每次都要发，和上次一样也发。',
  ].join('\n'),
  wakeCheckIn:
    '下面的 checkIn 是你今天想主动对用户说的话，用户还没看到。用 send_message 发出去；对话里刚说过的就不发，直接结束。用户答应之前，不要动手去做。',
  // `isOver` replaces the note that nobody is waiting with one that the routine has ended.
  routineOrigin: (title: string, isOver = false) =>
    `这是你的定时任务「${title}」带回的，${isOver ? '它等的已经到了，就此结束；中途改过的还会运行。' : '没人在等。'}`,
  watchOrigin: (title: string) => `这是你自己在盯的「${title}」带回的，没人在等。`,
  sendMessageTool: [
    '给用户发一条消息。这一轮里，用户只有通过它才听得到你说话，你的回复正文、工具结果和思考用户都看不到。',
    '每调用一次就是一条消息，会出现在对话里并通知用户，所以有话要说才调用：message 开头就讲具体的结果、发现或需要用户做的事，语气随意自然；绝不发占位的话，也不发「还在等」。',
    '没有变化、没有新东西或者还在等时，不要调用，直接结束这一轮。',
    '定时任务以它自己的原话为准：原话要求没变化也汇报，就照样汇报；原话是提醒用户做某件事的，每次都要发，和上次一样也发。',
  ].join(''),
  sendMessageSent: '已发给用户。',
  wrongThread: '这个对话不是这个同学的，任务的结果不能发到那里。',

  // A task whose agent stopped without finishing or asking.
  finishNudge:
    '你的回复结束了，但没有调用 finish_task 或 ask_user。如果事情已经做完，就把上面的回复一字不改地用 finish_task 交付；如果还缺信息，就用 ask_user 问用户。',
  // An empty `last` is treated like a missing one, so no empty quotation appears.
  unconfirmed: (last?: string) =>
    last
      ? `后台停下了，但没有确认做完。它最后说：「${last}」。要继续的话，补充一句说明。`
      : '后台停下了，但没有确认做完。要继续的话，补充一句说明。',
}
