/*
 * Draws a miniature by cloning a live element and shrinking it with a transform, so the original
 * stays untouched. The directive does this on mounting and again when it gets another preview
 * object.
 */
import type { Directive } from 'vue'
import type { LayoutPreview } from './menu-item'

/** Fills a box with a scaled copy of live content, centred in it. */
export function cloneElementPreview(box: HTMLElement, preview: LayoutPreview): void {
  const clone = preview.element.cloneNode(true) as HTMLElement
  // A copied id would occur twice in the page.
  clone.removeAttribute('id')
  clone.setAttribute('aria-hidden', 'true')
  // Keeps the divisions below from dividing by zero.
  const width = Math.max(1, preview.width)
  const height = Math.max(1, preview.height)
  const scale = Math.min(box.clientWidth / width, box.clientHeight / height)
  Object.assign(clone.style, {
    position: 'absolute',
    left: `${(box.clientWidth - preview.width * scale) / 2}px`,
    top: `${(box.clientHeight - preview.height * scale) / 2}px`,
    pointerEvents: 'none',
    transform: `scale(${scale})`,
    transformOrigin: 'top left',
  })
  box.replaceChildren(clone)
}

export const vLayoutPreview: Directive<HTMLElement, LayoutPreview> = {
  mounted: (box, { value }) => cloneElementPreview(box, value),
  updated(box, { value, oldValue }) {
    // Compared by identity: a preview changed in place isn't drawn again.
    if (value !== oldValue) cloneElementPreview(box, value)
  },
}
