/**
 * What somebody keeps from somebody near: a surprise, a diagnosis. It may serve an answer, but not what the app shows by
 * itself, since others look at this screen too.
 */
const NOT = '(?:别|不要|不能|不想|不许|不可以|不准|先不)'
const CONFIDENTIAL = new RegExp(
  [
    '保密|瞒着|惊喜|秘密|偷偷',
    `${NOT}(?:告诉|透露|说漏|说出去|声张)`,
    `${NOT}(?:让|被|给|跟|和|对|在).{1,20}?(?:知道|发现|看到|看见|提起|提到|说起)`,
    `谁[都也]${NOT}(?:说|讲|提)`,
    // Not how the user wants to be spoken to, nor talks, haggling and the like.
    `${NOT}(?:跟|和|对|给|往|向)(?!用户(?!的)|我[用说讲提])[^，。；！？]{1,10}?(?:[说讲](?!话|明|好|价|解|课)|提(?!\\p{Script=Han}))`,
  ].join('|'),
  'u',
)

export function isConfidential(text: string): boolean {
  return CONFIDENTIAL.test(text)
}
