import { lettersBeside, type StyledLetter, styledLetterKeys } from '@/text/differences'
import {
  applyVsdxChanges,
  vsdxChangesBetween,
  vsdxDeepEqual,
  type VsdxElement,
  type VsdxPage,
  type VsdxTextContent,
  type VsdxTextRun,
} from '@/diagram/model'

/**
 * The pages `now` with what leads from one state to another, for changes that were made beside each other. Nothing when
 * they may rest on one another: only new texts and looks of things that stay where they are go with everything else, and
 * what was written with other changes of the same thing.
 */
export function withChange(
  from: readonly VsdxPage[],
  to: readonly VsdxPage[],
  now: readonly VsdxPage[],
): readonly VsdxPage[] | undefined {
  const changes = vsdxChangesBetween(from, to)
  if (!changes) return now
  if (changes.pageIds) return undefined
  const pages = (changes.pages ?? []).map((change) => {
    const [old, present] = [from, now].map((list) => list.find(({ id }) => id === change.id))
    if (!old || !present || change.page || change.set || change.unset || change.elementIds) return undefined
    const [before, current] = [old, present].map(({ elements }) => new Map(elements.map((one) => [one.id, one])))
    const elements = (change.elements ?? []).map((element) => {
      const [was, is] = [before!.get(element.id), current!.get(element.id)]
      if (!was || !is) return undefined
      return isSameElement(was, is) && isSamePlace(was, element) ? element : withWords(was, element, is)
    })
    return elements.every((element) => element !== undefined) ? { id: change.id, elements } : undefined
  })
  return pages.every((page) => page !== undefined) ? applyVsdxChanges(now, { pages }) : undefined
}

/** `now` with the words that differ between `from` and `to`. Nothing when more differs, or the same words. */
function withWords(from: VsdxElement, to: VsdxElement, now: VsdxElement): VsdxElement | undefined {
  if (from.kind === 'image' || to.kind === 'image' || now.kind === 'image') return undefined
  const wordless = { text: '', textRuns: [], children: [] }
  if (!isSameElement({ ...from, ...wordless }, { ...to, ...wordless })) return undefined
  const letters = lettersBeside(lettersOf(from), lettersOf(to), lettersOf(now), styledLetterKeys())
  const [old, next, present] = [from, to, now].map(({ children = [] }) => children) as [Members, Members, Members]
  if (!letters || old.length !== present.length || next.length !== present.length) return undefined
  const children = present.map((child, i) => {
    const [was, wanted] = [old[i]!, next[i]!]
    if (was.id !== child.id || wanted.id !== child.id) return undefined
    return was === wanted ? child : withWords(was, wanted, child)
  })
  if (!children.every((child) => child !== undefined)) return undefined
  const text = letters.map((letter) => letter.text).join('')
  return {
    ...now,
    ...((text || now.text !== undefined) && { text }),
    ...(now.textRuns && { textRuns: runsOf(letters) }),
    ...(now.children && { children }),
  }
}

type Members = readonly VsdxElement[]
type Look = Omit<VsdxTextRun, 'text'>
const isField = ({ pageField, dataField }: Look) => pageField !== undefined || dataField !== undefined

const lettersOf = ({ text = '', textRuns, textFormat }: VsdxTextContent): readonly StyledLetter<Look>[] =>
  (textRuns ?? [{ text, ...(textFormat && { format: textFormat }) }]).flatMap(({ text: words, ...style }) =>
    (isField(style) ? [words] : [...words]).map((letter) => ({ text: letter, style })),
  )

function runsOf(letters: readonly StyledLetter<Look>[]): readonly VsdxTextRun[] {
  const runs: VsdxTextRun[] = []
  for (const { text, style } of letters) {
    const last = runs.at(-1)
    if (last && !isField(style) && vsdxDeepEqual({ ...last, text: '' }, { ...style, text: '' })) {
      runs[runs.length - 1] = { ...last, text: last.text + text }
    } else runs.push({ ...style, text })
  }
  return runs
}

/** Others may have come in front of it. */
const isSameElement = (one: VsdxElement, other: VsdxElement) =>
  one === other || vsdxDeepEqual({ ...one, zIndex: 0 }, { ...other, zIndex: 0 })

/** Connectors and containers follow from where things are. */
function isSamePlace(one: VsdxElement, other: VsdxElement): boolean {
  const placeOf = ({ kind, x, y, width, height, rotation, groupId }: VsdxElement) =>
    [kind, x, y, width, height, rotation, groupId].join()
  return one.kind !== 'connector' && placeOf(one) === placeOf(other)
}
