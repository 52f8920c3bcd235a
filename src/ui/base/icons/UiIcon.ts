/*
 * Renders an icon name as one svg on a 24-unit grid. `findDrawing` picks the kind of drawing, and
 * each branch turns it into child nodes under shared root attributes. While the uncommon drawings
 * load, the svg is empty; reading their shallow ref during render makes it render again once they
 * arrive.
 */
import { h } from 'vue'
import type { FunctionalComponent, VNode } from 'vue'
import './icon.css'
import { findDrawing, iconFamily } from './find-drawing'
import type { IconName } from './icon-name'

export interface UiIconProps {
  name: IconName
  /** Pixels, or a CSS length. */
  size?: number | string
  /**
   * Becomes a `title` child, but `aria-hidden` keeps it from naming the icon to assistive
   * technology.
   */
  title?: string
}

/**
 * An icon by name. Decorative: whatever stands around it carries the accessible name.
 * A plain function, since a ribbon holds a hundred of them.
 */
export const UiIcon: FunctionalComponent<UiIconProps> = ({ name, size, title }) => {
  const drawing = findDrawing(name)
  // Can change once the drawings load, since aliases and labels are unknown before that.
  const family = iconFamily(name)
  const attributes = {
    class: 'qrn-kit-ui-icon',
    'data-icon-family': family,
    'data-icon-name': name,
    'aria-hidden': 'true' as const,
    focusable: 'false',
    style: size === undefined ? undefined : { '--qrn-kit-ui-icon-size': typeof size === 'number' ? `${size}px` : size },
  }
  const titled = (content: VNode[]) => (title ? [h('title', title), ...content] : content)

  if (drawing?.kind === 'lucide') {
    return h(
      'svg',
      { ...attributes, viewBox: '0 0 24 24', 'data-icon-source': 'lucide' },
      titled(drawing.nodes.map(([tag, shape]) => h(tag, shape))),
    )
  }
  if (drawing?.kind === 'domain') {
    const { paths, label } = drawing.drawing
    const content = titled(paths.map((d) => h('path', { d })))
    if (label) {
      // `MD` gets 7.2, `CSV` 6.8 and `HTML` 6.2, so that longer labels still fit the badge.
      const fontSize = label.length <= 2 ? 7.2 : label.length === 3 ? 6.8 : 6.2
      // Pushed after the paths because svg paints in order: the label must lie over the badge.
      content.push(h('text', { class: 'qrn-kit-ui-icon__format-label', x: 12, y: 15.25, 'font-size': fontSize }, label))
    }
    // Layout pictures stretch to fill their box; others keep their proportions.
    return h(
      'svg',
      {
        ...attributes,
        viewBox: '0 0 24 24',
        'data-icon-source': 'domain',
        preserveAspectRatio: family === 'layout' ? 'none' : undefined,
      },
      content,
    )
  }
  const content =
    drawing?.kind === 'path'
      ? [h('path', { d: drawing.path })]
      : drawing
        ? [h('text', { class: 'qrn-kit-ui-icon__glyph', x: 12, y: 12 }, drawing.glyph)]
        : []
  return h(
    'svg',
    {
      ...attributes,
      viewBox: '0 0 24 24',
      'data-icon-source': 'tarnwell',
      overflow: drawing?.kind === 'glyph' ? 'visible' : undefined,
    },
    titled(content),
  )
}
// Without this list Vue would treat every attribute as a prop, and only class, style and listeners
// would fall through to the svg.
UiIcon.props = ['name', 'size', 'title']
UiIcon.displayName = 'UiIcon'
