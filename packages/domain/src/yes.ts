/**
 * Whether a button does whatever is asked beside it: its name is a bare yes, in simplified or traditional characters.
 * Pages get it as text, so it uses no other name of this file.
 */
export function isYes(name: string): boolean {
  const yes = /^([确確][定认認]|是的?|好的?|[继繼][续續]|同意|ok|yes|confirm|continue|agree)([(（]\d+[s秒]?[)）])?$/i
  // Pages set the two characters of a button apart, or put something invisible between them.
  return yes.test(name.replace(/[\s\p{Default_Ignorable_Code_Point}]+/gu, ''))
}
