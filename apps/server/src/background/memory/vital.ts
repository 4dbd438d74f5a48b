/**
 * What goes into a prompt whatever it shares with the message: nobody names their allergy when they ask for a recipe, and
 * "answer my mails" has no word of the address that must not be in them.
 */
import type { StoredMemory } from './types.ts'

/** Illnesses, diets and medicines. Words will always be missing here: whoever writes such a memory also marks it with 「（健康）」. */
const VITAL = new RegExp(
  [
    '健康|过敏|不耐受|忌口|不能吃|不能喝|不吃|不喝|吃素|素食|清真|戒酒|怀孕|孕期|孕妇|备孕|哺乳',
    '糖尿病|血糖|血压|血脂|三高|心脏病|冠心病|支架|哮喘|癫痫|痛风|尿酸|透析|肾病|肝炎|甲亢|甲减|溃疡|贫血|中风|癌|慢性',
    '吃药|服药|服用|用药|药物|华法林|阿司匹林|胰岛素|降压|降糖|抗凝',
  ].join('|'),
)

export function isVital({ content }: Pick<StoredMemory, 'content'>): boolean {
  return VITAL.test(content)
}

/** What is kept from somebody: a surprise, a diagnosis. A wrong hit costs a line of the prompt. */
const CONFIDENTIAL =
  /保密|瞒|惊喜|秘密|偷偷|(?:别|不要|不能|不想|不许|不可以|不准|先不)[^，。；！？]{0,20}?(?:告诉|透露|声张|知道|发现|看[到见]|见报|[说讲]|提(?!\p{Script=Han}))/u

export function isConfidential({ content }: Pick<StoredMemory, 'content'>): boolean {
  return CONFIDENTIAL.test(content)
}
