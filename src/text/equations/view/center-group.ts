/**
 * Stacks the two sides of a displayed equation at its first equals sign, both beginning at the same edge. The element
 * holds the equation's MathML; it stays as it is when there is no such sign among the outermost parts.
 */
export function splitCenterGroupMath(container: HTMLElement): void {
  const math = container.firstElementChild
  const row = math?.firstElementChild
  if (math?.localName !== 'math' || row?.localName !== 'mrow') return
  const parts = [...row.children]
  const equals = parts.findIndex((part) => part.textContent?.trim() === '=')
  if (equals < 1) return

  const side = (from: number, to: number | undefined, transform: string) => {
    const copy = math.cloneNode(true) as HTMLElement
    const content = [...copy.firstElementChild!.children].slice(from, to)
    copy.firstElementChild!.replaceChildren(...content)
    copy.setAttribute('display', 'inline')
    copy.style.display = 'inline-block'
    copy.style.transform = transform
    return copy
  }
  container.replaceChildren(
    side(0, equals, 'translateY(-0.31em)'),
    side(equals, undefined, 'translate(-0.3em, -0.075em)'),
  )
  Object.assign(container.style, {
    display: 'inline-flex',
    flexDirection: 'column',
    alignItems: 'flex-start',
    lineHeight: '1',
    transform: 'translateX(-0.05em)',
  })
}
