import { ViewPlugin } from '@codemirror/view'

/** Whoever writes at the lower edge still sees the line when a message or a panel takes room. */
export const keepsCursorInSight = ViewPlugin.define((view) => {
  const { scrollDOM } = view
  let height = scrollDOM.clientHeight
  const observer = new ResizeObserver(() => {
    const before = height
    height = scrollDOM.clientHeight
    if (height === 0 || height >= before) return
    const { scrollTop } = scrollDOM
    const { bottom } = view.lineBlockAt(view.state.selection.main.head)
    const edge = bottom + view.documentPadding.top
    if (edge <= scrollTop + before && edge > scrollTop + height) scrollDOM.scrollTop = edge - height
  })
  observer.observe(scrollDOM)
  return { destroy: () => observer.disconnect() }
})
