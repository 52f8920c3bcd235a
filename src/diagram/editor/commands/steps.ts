import type { DrawingBinding } from '../drawing-binding'
import type { DrawingSelection } from '../drawing-selection'

/** Undoes something or does it again, and takes people to where that was. */
export function takeStep(
  { pages }: Pick<DrawingBinding, 'pages'>,
  selection: DrawingSelection,
  step: () => void,
): void {
  const before = new Map(pages.value.map((page) => [page.id, page]))
  step()
  const brought = pages.value.filter(({ id, isBackground }) => !isBackground && !before.has(id))
  const changed = pages.value.filter((page) => before.has(page.id) && before.get(page.id) !== page)
  const [target, another] = brought.length ? brought : changed
  if (target && !another && target.id !== selection.page.value?.id) selection.openPage(target.id)
}
