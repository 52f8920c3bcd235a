import { isEqual } from '@/schema'
import { withFields } from '../editor/element-text'
import type { VsdxAction, VsdxElement, VsdxPage } from '../model'

/*
 * A group comes whole with everything that is changed in it. What several people do to its members at once is put
 * together, so that each of them changes only what they have touched.
 */

const membersOf = (element: VsdxElement): readonly VsdxElement[] =>
  element.kind === 'image' ? [] : (element.children ?? [])

/** The members of two states of a group, side by side; nothing when somebody has added, removed or sorted some. */
export function memberPairs(before: VsdxElement, after: VsdxElement): readonly (readonly VsdxElement[])[] | undefined {
  const [old, next] = [membersOf(before), membersOf(after)]
  const isSame = old.length === next.length && old.every(({ id }, index) => id === next[index]!.id)
  return isSame ? old.map((member, index) => [member, next[index]!]) : undefined
}

/** `now` with what has led from one state of the same element to another; nothing when its members are others. */
function withChange(before: VsdxElement, after: VsdxElement, now: VsdxElement): VsdxElement | undefined {
  if (isEqual(before, after)) return now
  if (isEqual(before, now)) return after
  const [old, next] = [before, after].map((one) => one as unknown as Readonly<Record<string, unknown>>)
  const fields = Object.keys({ ...old, ...next }).filter((field) => !isEqual(old![field], next![field]))
  const changes = Object.fromEntries(fields.map((field) => [field, next![field]]))
  if (!fields.includes('children')) return withFields(now, changes)
  const children = membersAfter(before, after, now)
  return children && withFields<VsdxElement>(now, { ...changes, children })
}

function membersAfter(before: VsdxElement, after: VsdxElement, now: VsdxElement): VsdxElement[] | undefined {
  const [mine, theirs] = [memberPairs(before, after), memberPairs(before, now)]
  const members = mine?.map(([old, next], index) => theirs && withChange(old!, next!, theirs[index]![1]!))
  return members?.every((member) => member !== undefined) ? members : undefined
}

/** What people have changed in groups of the pages `before`, as it is to be done on the pages `now`. */
export function movedMembers(
  actions: readonly VsdxAction[],
  before: readonly VsdxPage[],
  now: readonly VsdxPage[],
): readonly VsdxAction[] {
  const moved = actions.map((action) => {
    if (action.type !== 'element.update' || !('children' in action.changes)) return action
    const [old, present] = [before, now].map((pages) =>
      pages.find(({ id }) => id === action.pageId)?.elements.find(({ id }) => id === action.elementId),
    )
    if (!old || !present || old === present) return action
    const children = membersAfter(old, { ...old, ...action.changes } as VsdxElement, present)
    return children ? { ...action, changes: { ...action.changes, children } } : action
  })
  return moved.every((action, index) => action === actions[index]) ? actions : moved
}
