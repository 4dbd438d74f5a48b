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
  ].join('|'),
)

export function isConfidential(text: string): boolean {
  return CONFIDENTIAL.test(text)
}
