import { diffText } from './text-difference'

/** Where the browser's caret stood at some moment while an input method wrote into the pages. */
export interface BrowserCaret {
  readonly node: Node | null
  readonly offset: number
  /** The text of that node then. */
  readonly text: string | null
}

export function browserCaret(): BrowserCaret {
  const { focusNode: node = null, focusOffset: offset = 0 } = getSelection() ?? {}
  return { node, offset, text: node?.nodeValue ?? null }
}

export const isSameCaret = (a: BrowserCaret | undefined, b: BrowserCaret): boolean =>
  a?.node === b.node && a.offset === b.offset

/** Where it is in its node once the pages are as they were before, or nothing if it stood in what was written there. */
export function offsetOutside({ node, offset, text }: BrowserCaret): number | undefined {
  if (!node?.isConnected) return undefined
  if (node.nodeValue === text) return offset
  const { start, removed, inserted } = diffText(node.nodeValue ?? '', text ?? '')
  if (offset < start) return offset
  return offset > start + inserted.length ? offset - inserted.length + removed.length : undefined
}
