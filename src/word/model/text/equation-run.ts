import type { MathNode } from '@/text/equations'

/** Style properties that a run of an equation may bring, with the values that each accepts. */
const PERMITTED_STYLE: Readonly<Record<string, RegExp>> = {
  color: /^#[\da-f]{3,8}$/i,
  'background-color': /^#[\da-f]{3,8}$/i,
  'font-size': /^\d+(?:\.\d+)?(?:pt|px|em|%)$/,
  'font-style': /^(?:normal|italic)$/,
  'font-weight': /^(?:normal|bold|[1-9]00)$/,
  'text-decoration': /^(?:none|underline|line-through)(?: (?:underline|line-through))?$/,
}

/** Ties a rendered run to its node: the path is the run's place in the equation's tree. */
export function mathRunAttributes(
  run: Pick<MathNode, 'id' | 'text' | 'style' | 'props'>,
  path: readonly (string | number)[],
  leavesOutFontSize = false,
): Readonly<Record<string, string>> {
  const style = Object.entries(PERMITTED_STYLE).flatMap(([property, accepted]) => {
    const value = run.style?.[property]
    const isKept = value !== undefined && accepted.test(value) && !(leavesOutFontSize && property === 'font-size')
    return isKept ? [`${property}:${value}`] : []
  })
  if (keepsSpaces(run)) style.push('white-space:pre')
  return {
    'data-qrn-kit-docx-math-run-id': run.id,
    'data-qrn-kit-docx-math-path': encodeURIComponent(path.join('/')),
    ...(style.length ? { style: style.join(';') } : {}),
  }
}

/** Spaces alone, and words that aren't marked as normal text, would lose their spaces in an equation. */
function keepsSpaces({ text = '', props }: Pick<MathNode, 'text' | 'props'>): boolean {
  return /^ +$/.test(text) || (!props?.normalText && /^[\p{L}\p{M}\d]+(?: +[\p{L}\p{M}\d]+)+$/u.test(text))
}
