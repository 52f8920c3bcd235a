import {
  type Matrix,
  multiply,
  rotationAbout,
  type VsdxElement,
  type VsdxElementChanges,
  type VsdxTextContent,
  type VsdxTextFormat,
  type VsdxTextRun,
  withWords,
} from '../model'

/** The text that people can type over; pictures have none. */
export const textOf = (element: VsdxElement): string => (element.kind === 'image' ? '' : (element.text ?? ''))

/** What gives an element another text. Letters that stay keep their formats, new ones take those around them. */
export function textChanges(element: VsdxElement, text: string): VsdxElementChanges {
  const runs = element.kind === 'image' ? undefined : element.textRuns
  return { text, ...(runs?.length && { textRuns: withWords(runs, text) }) }
}

/** The runs that a text is drawn as, with its line breaks written out. */
export function runsOf({ text = '', textRuns, textFormat }: VsdxTextContent): readonly VsdxTextRun[] {
  if (!textRuns?.length) return [{ text, ...(textFormat && { format: textFormat }) }]
  return withWords(textRuns, text)
}

const sliced = (runs: readonly VsdxTextRun[], from: number, to = Infinity): VsdxTextRun[] => {
  let start = 0
  return runs.flatMap((run) => {
    const text = run.text.slice(Math.max(0, from - start), Math.max(0, to - start))
    start += run.text.length
    if (text === run.text) return [run]
    // A part of a field is words like others.
    const { pageField: _page, dataField: _data, ...plain } = run
    return text ? [{ ...plain, text }] : []
  })
}

/** How some letters look; the first of them decides. */
export const letterFormat = (content: VsdxTextContent, from: number, to: number): VsdxTextFormat =>
  sliced(runsOf(content), from, to)[0]?.format ?? content.textFormat ?? {}

/** The runs with others in place of those that have some letters. */
export function withRunsBetween(
  content: VsdxTextContent,
  from: number,
  to: number,
  change: (run: VsdxTextRun) => VsdxTextRun,
): readonly VsdxTextRun[] {
  const runs = runsOf(content)
  return [...sliced(runs, 0, from), ...sliced(runs, from, to).map(change), ...sliced(runs, to)]
}

/** Another look for some letters. Fields given as undefined are taken away. */
export const withLetterFormat = (
  content: VsdxTextContent,
  from: number,
  to: number,
  changes: VsdxTextFormat,
): readonly VsdxTextRun[] =>
  withRunsBetween(content, from, to, (run) => ({
    ...run,
    format: withFields(run.format ?? content.textFormat, changes),
  }))

/** Fields given as undefined are taken away. */
export const withFields = <T extends object>(record: T | undefined, changes: Partial<T>): T =>
  Object.fromEntries(Object.entries({ ...record, ...changes }).filter(([, value]) => value !== undefined)) as T

const membersOf = (element: VsdxElement): readonly VsdxElement[] =>
  element.kind === 'image' ? [] : (element.children ?? [])

/**
 * A member of a group, at any depth, and how the groups around it turn it on the page. Without an id it is the element
 * itself.
 */
export function memberOf(
  element: VsdxElement,
  memberId: string | undefined,
  around: Matrix = [1, 0, 0, 1, 0, 0],
): { readonly member: VsdxElement; readonly around: Matrix } | undefined {
  if (memberId === undefined || element.id === memberId) return { member: element, around }
  const { x, y, width, height } = element
  const turned = multiply(
    around,
    rotationAbout((element.kind !== 'connector' && element.rotation) || 0, x + width / 2, y + height / 2),
  )
  for (const child of membersOf(element)) {
    const found = memberOf(child, memberId, turned)
    if (found) return found
  }
  return undefined
}

/**
 * The member whose words are meant by a group without words of its own, when no other has any. Groups in it, such as
 * devices in a rack, have names of their own: a plain text beside them is the name of the whole.
 */
export function onlyMemberWithText(group: VsdxElement): VsdxElement | undefined {
  if (textOf(group)) return undefined
  const withText = (element: VsdxElement): readonly VsdxElement[] =>
    membersOf(element).flatMap((child) => [...(textOf(child) ? [child] : []), ...withText(child)])
  const onlyOf = ([only, another]: readonly VsdxElement[]) => (another ? undefined : only)
  return onlyOf(withText(group)) ?? onlyOf(membersOf(group).filter((one) => textOf(one) && !membersOf(one).length))
}

/** Whose words are seen on an element: its own, else those of its members. */
export function wordedParts(element: VsdxElement): readonly VsdxElement[] {
  return textOf(element)
    ? [element]
    : membersOf(element).flatMap((member) => (member.hidden ? [] : wordedParts(member)))
}

/** What changes the words that are seen on an element, each part by itself. */
export function changesOfWords(
  element: VsdxElement,
  changesOf: (part: VsdxElement) => VsdxElementChanges | undefined,
): VsdxElementChanges | undefined {
  const parts = new Set(wordedParts(element))
  if (parts.size === 0 || parts.has(element)) return changesOf(element)
  const changed = (member: VsdxElement): VsdxElement => {
    if (parts.has(member)) return { ...member, ...changesOf(member) } as VsdxElement
    const members = membersOf(member)
    return members.length ? ({ ...member, children: members.map(changed) } as VsdxElement) : member
  }
  return { children: membersOf(element).map(changed) }
}
