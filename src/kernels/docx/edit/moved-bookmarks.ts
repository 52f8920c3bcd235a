import { childrenOf, hasVisibleContent, type InlineNode, mapNodes, paragraphsOf, type WordDocument } from '@/word/model'
import type { DocumentEdit } from './document-edit'
import { unwrapNodes } from './inline-nodes'

/**
 * A bookmark's name stands for one place. Text that is moved while changes are tracked has two until its deletion is
 * accepted: the old one keeps the name, the new one waits for it under another.
 */
const WAITING = '_To_'
const MAX_NAME = 40

/** The name that a bookmark has on a copy of its text; nothing unless all of its text is to be deleted. */
export function waitingName(document: WordDocument, name: string): string | undefined {
  let isDeleted = false
  let stands = false
  const walk = (nodes: readonly InlineNode[], isInside: boolean, goes: boolean) => {
    for (const node of nodes) {
      const children = childrenOf(node)
      if (children) {
        const isOwn = node.type === 'bookmark' && node.name === name
        walk(children, isInside || isOwn, goes || (node.type === 'revision' && node.changeType === 'delete'))
      } else if (isInside && hasVisibleContent([node])) {
        if (goes) isDeleted = true
        else stands = true
      }
    }
  }
  for (const paragraph of paragraphsOf(document)) walk(paragraph.children, false, false)
  const waiting = WAITING + name
  return isDeleted && !stands && waiting.length <= MAX_NAME ? waiting : undefined
}

/** Bookmarks whose text is gone from its old place stand at the new one. */
export function settleMovedBookmarks(edit: DocumentEdit): void {
  const names = new Map<string, boolean>()
  const collect = (nodes: readonly InlineNode[]) => {
    for (const node of nodes) {
      const children = childrenOf(node) ?? []
      if (node.type === 'bookmark') names.set(node.name, names.get(node.name) || hasVisibleContent(children))
      collect(children)
    }
  }
  const paragraphs = paragraphsOf(edit.document)
  for (const { children } of paragraphs) collect(children)
  const arrived = new Set(
    [...names.keys()].flatMap((name) => {
      const own = name.slice(WAITING.length)
      return name.startsWith(WAITING) && !names.get(own) ? [own] : []
    }),
  )
  if (arrived.size === 0) return
  for (const paragraph of paragraphs) {
    const left = unwrapNodes(paragraph.children, (node) => node.type === 'bookmark' && arrived.has(node.name))
    const children = mapNodes(left, (node) => {
      if (node.type !== 'bookmark' || !node.name.startsWith(WAITING)) return node
      const name = node.name.slice(WAITING.length)
      return arrived.has(name) ? { ...node, name } : node
    })
    if (children !== paragraph.children) edit.replace({ ...edit.paragraph(paragraph.id), children })
  }
}
