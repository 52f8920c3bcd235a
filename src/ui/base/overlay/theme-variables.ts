/** Always copied, whatever the platform lets one list. */
const themeVariables = `
  surface surface-muted surface-hover border border-strong
  text text-muted text-faint disabled
  accent accent-hover accent-soft selection-indicator gallery-selected-surface
  surface-selected primary primary-hover accent-subtle
  danger danger-hover danger-surface focus
  shadow-soft shadow-popover radius
  font font-size-caption font-size-control font-size-body
  font-weight-regular font-weight-medium font-weight-semibold
  icon-size-inline icon-size-command icon-size-pane icon-size-action
  icon-stroke icon-stroke-preview control-height`
  .trim()
  .split(/\s+/)
  .map((name) => `--qrn-kit-ui-${name}`)

const DARK = '(prefers-color-scheme: dark)'
const prefix = /^--(qrn-kit-(ui|docx|pdf|pptx|vsdx|xlsx)|markdown|pdf)-/

/**
 * Whether an element is light or dark, in the words of CSS. Where the build had to write both colours for older web views,
 * they go by two properties of its own, which a host's `color-scheme` doesn't set.
 */
export function colorSchemeOf(element: Element): Record<string, string> {
  const { colorScheme } = getComputedStyle(element)
  const isDark = colorScheme.includes('dark') && (!colorScheme.includes('light') || window.matchMedia(DARK).matches)
  return {
    'color-scheme': colorScheme,
    '--lightningcss-light': isDark ? ' ' : 'initial',
    '--lightningcss-dark': isDark ? 'initial' : ' ',
  }
}

/** The theme in force on an element, from property name to value: what a floating layer needs to look like it. */
export function collectThemeVariables(element: Element | null | undefined): Record<string, string> {
  const view = element?.ownerDocument.defaultView
  if (!element || !view?.getComputedStyle) return {}
  const style = view.getComputedStyle(element)
  const names = new Set(themeVariables)
  for (const name of listedProperties(element, style)) if (prefix.test(name)) names.add(name)
  const variables = colorSchemeOf(element)
  for (const name of names) {
    const value = style.getPropertyValue(name).trim()
    if (value) variables[name] = value
  }
  return variables
}

/** Chromium lists custom properties in the style map only, other engines in the computed style. */
function listedProperties(element: Element, style: CSSStyleDeclaration): Iterable<string> {
  return 'computedStyleMap' in element ? element.computedStyleMap().keys() : Array.from(style)
}

const themeAttributes = ['class', 'style', 'data-theme', 'data-editor-theme']

/**
 * Calls back on every change that may bring an element another theme, until the answer is called. The scheme is one
 * of them: where the build had to write light and dark values for older web views, a copy holds only one of the two.
 */
export function watchTheme(source: Element, changed: () => void): () => void {
  const observer = new MutationObserver(changed)
  for (let element: Element | null = source; element; element = element.parentElement) {
    observer.observe(element, { attributes: true, attributeFilter: themeAttributes })
  }
  const scheme = window.matchMedia(DARK)
  scheme.addEventListener('change', changed)
  return () => {
    observer.disconnect()
    scheme.removeEventListener('change', changed)
  }
}
