import type { DrawingBinding } from '../drawing-binding'
import type { DrawingSelection } from '../drawing-selection'

/** Undoes something or does it again, and takes people to where that was. */
export function takeStep(
  { pages }: Pick<DrawingBinding, 'pages'>,
  selection: DrawingSelection,
  step: () => void,
): void {
  const before = new Map(pages.value.map((page) => [page.id, page]))
  const shown = selection.page.value?.id
  const cameFrom = selection.pageBefore.value
  const [{ value: chosen }, { value: chosenBefore }] = [selection.elementIds, selection.elementIdsBefore]
  step()
  const added = pages.value.filter(({ id }) => !before.has(id))
  const foreground = added.filter(({ isBackground }) => !isBackground)
  const brought = foreground.length ? foreground : added
  const changed = pages.value.filter((page) => before.has(page.id) && before.get(page.id) !== page)
  const [target, another] = brought.length ? brought : changed
  const isGone = !pages.value.some(({ id }) => id === shown)
  if (isGone && !brought.length && cameFrom !== undefined) selection.openPage(cameFrom)
  else if (target && !another && target.id !== selection.page.value?.id) selection.openPage(target.id)
  // What came back is selected, so that people see it and can go on with it.
  const page = selection.page.value
  const had = page && before.get(page.id)
  if (!had || had === page) return
  const known = new Set(had.elements.map(({ id }) => id))
  const back = page.elements.flatMap(({ id, hidden }) => (known.has(id) || hidden ? [] : id))
  if (back.length) selection.select(back, { single: true })
  // With a copy that is gone people are where they made it.
  else if (page.id === shown && chosen.length && !selection.elementIds.value.length) {
    selection.select(chosenBefore, { single: true })
  }
}
