import { type FormFieldFacts, formFieldOf } from '../document/form-field'
import { findGroup, groupsOf, hasWord, purposeOf, type RtfGroup, type RtfNode, wordValue } from './syntax'

const KINDS = ['text', 'check', 'list'] as const
/** Stands for a result that is the usual one. */
const NO_RESULT = 25

const within = (group: RtfGroup, word: string): RtfGroup | undefined =>
  findGroup(group, word) ??
  groupsOf(group)
    .map((one) => within(one, word))
    .find((found) => found)

/** What a field to fill in is like, by its code and the facts that stand with it; nothing for other fields. */
export function readFormField(
  instruction: RtfGroup,
  textOf: (nodes: readonly RtfNode[]) => string,
): FormFieldFacts | undefined {
  const plain = formFieldOf(textOf(instruction.nodes))
  const given = plain && within(instruction, 'formfield')
  if (!given) return plain
  // Some programs put them into a group of their own.
  const facts = groupsOf(given).find((one) => hasWord(one, 'fftype')) ?? given
  const text = (word: string) => textOf(findGroup(facts, word)?.nodes ?? [])
  const kind = KINDS[wordValue(facts, 'fftype') ?? 0] ?? plain.kind
  const [result, usual] = [wordValue(facts, 'ffres'), wordValue(facts, 'ffdefres')]
  const isSet = (word: string) => hasWord(facts, word) && wordValue(facts, word) !== 0
  return {
    kind,
    name: text('ffname'),
    isLocked: isSet('ffprot'),
    isCalculatedOnExit: isSet('ffrecalc'),
    ...(isSet('ffownhelp') && { help: text('ffhelptext') }),
    ...(isSet('ffownstat') && { status: text('ffstattext') }),
    ...(kind === 'text'
      ? {
          type: wordValue(facts, 'fftypetxt') ?? 0,
          text: text('ffdeftext'),
          format: text('ffformat'),
          longest: wordValue(facts, 'ffmaxlen'),
        }
      : {
          ...(result !== undefined && result !== NO_RESULT && { result }),
          ...(usual !== undefined && { usual }),
        }),
    ...(isSet('ffsize') && { size: wordValue(facts, 'ffhps') }),
    ...(kind === 'list' && {
      entries: groupsOf(facts)
        .filter((one) => purposeOf(one).word === 'ffl')
        .map(({ nodes }) => textOf(nodes)),
    }),
  }
}
