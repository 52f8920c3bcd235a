import { replaceRunsText } from '@/graphics/shapes'
import type { VsdxElement, VsdxPageField, VsdxTextRun } from './element'
import { vsdxDeepEqual } from './equality'

/** The element with other words in some stretches of its text, those of its members too. */
export const withRunTexts = <T extends VsdxElement>(
  element: T,
  textOf: (run: VsdxTextRun, isMember: boolean) => string,
): T =>
  withRuns(element, (run, isMember) => {
    const text = textOf(run, isMember)
    return text === run.text ? run : { ...run, text }
  })

/** The same where more than the words may change; what `change` gives back as it was stays. */
export function withRuns<T extends VsdxElement>(
  element: T,
  change: (run: VsdxTextRun, isMember: boolean) => VsdxTextRun,
  isMember = false,
): T {
  if (element.kind === 'image') return element
  const { textRuns, children } = element
  const runs = textRuns?.map((run) => change(run, isMember))
  const members = children?.map((member) => withRuns(member, change, true))
  const hasNewText = runs?.some((run, i) => run !== textRuns![i])
  const hasNewMembers = members?.some((member, i) => member !== children![i])
  if (!hasNewText && !hasNewMembers) return element
  return {
    ...element,
    ...(hasNewText && { textRuns: runs, text: runs!.map(({ text }) => text).join('') }),
    ...(hasNewMembers && { children: members }),
  }
}

/** Runs that read as the text. Fields that were typed into are words like others, and stay as they were typed. */
export function withWords(runs: readonly VsdxTextRun[], text: string): readonly VsdxTextRun[] {
  const written: VsdxTextRun[] = []
  const add = (plain: VsdxTextRun) => {
    const last = written.at(-1)
    const isSame = last && vsdxDeepEqual({ ...last, text: '' }, { ...plain, text: '' })
    if (isSame) written.splice(-1, 1, { ...last, text: last.text + plain.text })
    else written.push(plain)
  }
  const isAnew = isTypedAnew(runs, text)
  for (const run of replaceRunsText(runs, text) as VsdxTextRun[]) {
    const { pageField, dataField, ...plain } = run
    if (!pageField && !dataField) {
      written.push(run)
      continue
    }
    const field = isAnew
      ? undefined
      : runs.find((one) => one.pageField === pageField && vsdxDeepEqual(one.dataField, dataField))?.text
    const start = field ? run.text.indexOf(field) : -1
    if (start < 0) {
      add(plain)
      continue
    }
    const [before, after] = [run.text.slice(0, start), run.text.slice(start + field!.length)]
    const pieces = [
      { ...plain, text: before },
      { ...run, text: field! },
      { ...plain, text: after },
    ]
    written.push(...pieces.filter((one) => one.text))
  }
  return written
}

/** Whether no word of the text is left: a field's letters that the new one has, too, are there by chance. */
function isTypedAnew(runs: readonly VsdxTextRun[], text: string): boolean {
  if (!runs.some(isField) || runs.every(isField)) return false
  const before = runs.map((run) => run.text).join('')
  const most = Math.min(before.length, text.length)
  let head = 0
  while (head < most && before[head] === text[head]) head++
  let tail = 0
  while (tail < most - head && before.at(-1 - tail) === text.at(-1 - tail)) tail++
  if (text.length === head + tail) return false
  let start = 0
  return runs.every((run) => {
    const from = start
    start += run.text.length
    return isField(run) || !run.text || (from >= head && start <= before.length - tail)
  })
}

const isField = ({ pageField, dataField }: VsdxTextRun) => pageField !== undefined || dataField !== undefined

/** What the fields of a page's texts say. */
export type PageFields = Readonly<Record<VsdxPageField, string>>

/** Answers for lists that elements share when they are moved or painted. */
const known = new WeakMap<object, boolean>()

function hasPageField<T>(list: readonly T[] | undefined, test: (one: T) => boolean): boolean {
  if (!list) return false
  let answer = known.get(list)
  if (answer === undefined) known.set(list, (answer = list.some(test)))
  return answer
}

const namesPage = (element: VsdxElement): boolean =>
  element.kind !== 'image' &&
  (hasPageField(element.textRuns, ({ pageField }) => pageField !== undefined) ||
    hasPageField(element.children, namesPage))

/** The element as it stands on a page of that number and name. */
export const withPageFields = <T extends VsdxElement>(element: T, fields: PageFields): T =>
  namesPage(element) ? withRunTexts(element, ({ pageField, text }) => (pageField ? fields[pageField] : text)) : element
