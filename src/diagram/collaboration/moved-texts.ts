import { isEqual } from '@/schema'
import { changeAfter, changesBetween, mergeTexts } from '@/text/differences'
import { runsOf, textOf, withFields, withRunsBetween } from '../editor/element-text'
import type { VsdxAction, VsdxElement, VsdxPage, VsdxTextContent, VsdxTextRun } from '../model'

/*
 * A shape's text comes whole with everything that is typed into it or formatted. What several people do there at once is
 * put together, so that nobody's letters or formats are lost.
 */

type UpdateAction = Extract<VsdxAction, { readonly type: 'element.update' }>

const LETTERS: ReadonlySet<string> = new Set(['text', 'textRuns', 'textFormat'] satisfies (keyof VsdxTextContent)[])

const isOnLetters = (action: VsdxAction): action is UpdateAction =>
  action.type === 'element.update' &&
  !action.unset?.length &&
  Object.entries(action.changes).every(([field, value]) => LETTERS.has(field) && (value ?? undefined) !== undefined)

/** Whether a change only types letters into shapes, or formats some. */
export function letterChange(actions: readonly VsdxAction[]): 'typing' | 'format' | undefined {
  const elements = new Set(actions.map((action) => (isOnLetters(action) ? action.elementId : undefined)))
  if (elements.has(undefined) || elements.size < actions.length) return undefined
  return actions.some((action) => 'text' in (action as UpdateAction).changes) ? 'typing' : 'format'
}

/** Connectors find their way at the end of an edit, unless it names that or brings new ones. */
const leavesWays = (action: VsdxAction) =>
  action.type === 'elements.move' || (action.type === 'element.update' && !('path' in action.changes))

/**
 * Actions that follow on one another; nothing when they come to something else in one edit. Of a text that was typed in
 * several goes, only the last state counts.
 */
export function joinedActions(
  earlier: readonly VsdxAction[],
  later: readonly VsdxAction[],
): readonly VsdxAction[] | undefined {
  if (!earlier.every(leavesWays) && !later.every(isOnLetters)) return undefined
  const last = earlier.at(-1)
  const [next] = later
  const isReplaced =
    last &&
    next &&
    isOnLetters(last) &&
    isOnLetters(next) &&
    last.pageId === next.pageId &&
    last.elementId === next.elementId &&
    Object.keys(last.changes).every((field) => field in next.changes)
  return [...(isReplaced ? earlier.slice(0, -1) : earlier), ...later]
}

/** The fields in which one record differs from another, undefined where it has none. */
function differences<T extends object>(before: T | undefined, after: T | undefined): Partial<T> {
  const [old, next] = [before, after].map((one) => (one ?? {}) as Readonly<Record<string, unknown>>)
  const fields = Object.keys({ ...old, ...next }).filter((field) => !isEqual(old![field], next![field]))
  return Object.fromEntries(fields.map((field) => [field, next![field]])) as Partial<T>
}

/** The text `now` with the formats that `mine` has given to the letters of `before`. */
function formatted(before: VsdxTextContent, mine: readonly VsdxTextRun[], now: VsdxTextContent) {
  const changes = changesBetween(before.text ?? '', now.text ?? '')
  const old = runsOf(before)
  let textRuns = runsOf(now)
  let start = 0
  for (const { text, ...run } of mine) {
    const end = start + text.length
    let from = 0
    for (const { text: part, ...known } of old) {
      const stretch = { start: Math.max(start, from), end: Math.min(end, (from += part.length)), text: '' }
      if (stretch.start >= stretch.end) continue
      const { format: _, ...fields } = differences<Partial<VsdxTextRun>>(known, run)
      const format = differences(known.format ?? before.textFormat, run.format ?? before.textFormat)
      const place = changeAfter(stretch, changes)
      textRuns = withRunsBetween({ ...now, textRuns }, place.start, place.end, (one) => ({
        ...withFields(one, fields),
        format: withFields(one.format ?? now.textFormat, format),
      }))
    }
    start = end
  }
  return textRuns
}

function movedAction(action: UpdateAction, before: VsdxElement, now: VsdxElement): UpdateAction {
  if (before.kind === 'image' || now.kind === 'image') return action
  if ([...LETTERS].every((field) => isEqual(before[field as 'text'], now[field as 'text']))) return action
  const { text: typed, textRuns, textFormat } = action.changes as VsdxTextContent
  const given = textRuns?.map((run) => run.text).join('')
  const mine = typed ?? given ?? textOf(before)
  // Letters that were typed without knowing others' are typed again by whoever did.
  const text = typed ?? mergeTexts(textOf(before), mine, textOf(now))
  const runs =
    textRuns && mine === textOf(before)
      ? formatted(before, textRuns, now)
      : (textRuns ?? typed) !== undefined && now.textRuns?.length
        ? runsOf({ ...now, text })
        : undefined
  const changes = {
    ...(typed !== undefined && { text }),
    ...(runs && { textRuns: runs }),
    ...(textFormat && { textFormat: withFields(now.textFormat, differences(before.textFormat, textFormat)) }),
  }
  return isEqual(changes, action.changes) ? action : { ...action, changes }
}

/** What people have typed and formatted in shapes of the pages `before`, as it is to be done on the pages `now`. */
export function movedTexts(
  actions: readonly VsdxAction[],
  before: readonly VsdxPage[],
  now: readonly VsdxPage[],
): readonly VsdxAction[] {
  if (before === now || !letterChange(actions)) return actions
  const moved = actions.map((action) => {
    const { pageId, elementId } = action as UpdateAction
    const [old, present] = [before, now].map((pages) =>
      pages.find(({ id }) => id === pageId)?.elements.find(({ id }) => id === elementId),
    )
    return old && present ? movedAction(action as UpdateAction, old, present) : action
  })
  return moved.every((action, index) => action === actions[index]) ? actions : moved
}
