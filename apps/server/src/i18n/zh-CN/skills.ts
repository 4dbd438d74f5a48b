/** The skills block of the system prompt and the skill tools. */
export const skills = {
  notFound: '找不到这个做法（skill），先看提示词里的做法列表，用列表里的 id。',
  // By the time this is shown both exist, so the text offers a way back: save again under `older`,
  // then delete `created`. The order of the arguments matters. Both are plain ids, and swapping
  // them would tell the model to delete the one that was there first.
  sameName: (older: string, created: string) =>
    `已经有一个同名的做法（id：${older}），现在有两个。如果本来是要改它，就带上 id ${older} 再存一次，并用 delete_skill 删掉刚建的 ${created}。`,
  guide: [
    '做法（skill）：一套以后还会用到的做事方法，比如某类事的步骤、格式、要点，所有同学共用。',
    '- 用户教了你一套做法，或者说「以后都这样」「记住这个做法」，直接用 save_skill 存下，存完告诉用户一句已经记下；不用先问要不要存。做法存成 skill，不存进记忆；记忆只放用户本人的事实和偏好。一句话能说清的坑或位置不用存 skill：后台任务做完会自动记成干活经验，对话里用户要你记的，记成记忆，scope 填 "agent"。好几步的完整流程才存 skill。',
    '- 你自己摸索出一套以后还会用到的做法，也直接用 save_skill 存，存完顺口提一句。',
    '- 用户要改某个做法，就带上它的 id 用 save_skill 改写，不另建一个；要删，就用 delete_skill。',
  ].join('\n'),
  section:
    '已存的做法：下面每行一个，只有 id、名字和什么时候用（description），没有全文。动手做一件事之前，先看这里有没有用得上的；有就先用 read_skill 读出全文，再照着做。',
  tools: {
    save: '存下或改写一套以后还会用到的做法（skill），所有同学共用。name 是简短的名字；description 必填，读的人靠它判断这个做法用不用得上，所以写成「什么时候用这个……」；body 是做法全文，写清步骤和格式。带上 id 是改写那个做法（名字、说明、全文都换成这次给的），不带就是新建。',
    read: '读出一个做法（skill）的全文。照着某个做法做事之前先读它。',
    remove: '删掉一个做法（skill）。用户要你删时使用。',
  },
}
