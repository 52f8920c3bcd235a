import {
  childrenOf,
  type ContentControl,
  findInlineNode,
  type GroupNode,
  type InlineNode,
  inlineText,
  isDeletion,
  paragraphsOf,
  walkNodes,
  type WordDocument,
} from '@/word/model'

const controlIdOf = (node: InlineNode) => (node.type === 'inlineGroup' ? node.contentControlId : undefined)

/** The data that it is bound to stays in the original's file, and no lock keeps what is struck from going. */
function recordOfCopy(original: ContentControl, isStruck: boolean): ContentControl {
  const { binding, lock, parentId: _, ...control } = original
  const { xpath: __, storeItemId: ___, prefixMappings: ____, ...data } = binding ?? {}
  return { ...control, ...(Object.keys(data).length > 0 && { binding: data }), ...(lock && !isStruck && { lock }) }
}

/** Check boxes, other form fields and all controls within text that come from the original into the revised document. */
export class CopiedControls {
  /** The original's records by the names of the copies. */
  private readonly copies = new Map<string, ContentControl>()
  /** The same for controls of the revised document that say from now on what the original's did. */
  private readonly refilled = new Map<string, ContentControl>()

  constructor(
    private readonly original: WordDocument,
    private readonly revised: WordDocument,
  ) {}

  /** A free name for the copy of a control. Nothing where only a part of what it holds is copied. */
  nameFor({ id, contentControlId, children }: GroupNode): string | undefined {
    const control = this.original.contentControls.find((one) => one.id === contentControlId)
    const whole = control?.inlineNodeId === id ? findInlineNode(this.original, id)?.node : undefined
    const text = inlineText(children)
    if (!control || !whole || !text || inlineText(childrenOf(whole) ?? []) !== text) return undefined
    const isTaken = (name: string) =>
      this.copies.has(name) || this.revised.contentControls.some((one) => one.id === name)
    let name = control.id
    for (let next = Number(name) || 1; isTaken(name);) name = String(++next)
    this.copies.set(name, control)
    return name
  }

  /** Puts what copies hold into the same controls of the revised document where these have lost their own content. */
  refill(nodes: readonly InlineNode[]): readonly InlineNode[] {
    const copies = new Map<string, GroupNode>()
    const empty = new Set<string>()
    walkNodes(nodes, (node) => {
      const id = controlIdOf(node)
      if (id === undefined) return
      const copied = this.copies.get(id)
      if (copied) copies.set(copied.id, node as GroupNode)
      else if (childrenOf(node)?.length === 0) empty.add(id)
    })
    const found = new Map([...copies].filter(([id]) => empty.has(id)))
    if (found.size === 0) return nodes
    const gone = new Set<InlineNode>(found.values())
    for (const [id, copy] of found) this.refilled.set(id, this.copies.get(copy.contentControlId!)!)
    const settle = (all: readonly InlineNode[]): readonly InlineNode[] =>
      all.flatMap((node) => {
        if (gone.has(node)) return []
        const children = found.get(controlIdOf(node) ?? '')?.children ?? childrenOf(node)
        return children ? [{ ...node, children: settle(children) } as InlineNode] : [node]
      })
    return settle(nodes)
  }

  /** A document made of the revised one, with the records of the controls that came into its text. */
  addTo(document: WordDocument): WordDocument {
    if (this.copies.size === 0) return document
    const added: ContentControl[] = []
    for (const { id: blockId, children } of paragraphsOf(document)) {
      const visit = (nodes: readonly InlineNode[], isStruck: boolean, around?: string) => {
        for (const node of nodes) {
          const id = controlIdOf(node)
          const copied = id === undefined ? undefined : this.copies.get(id)
          if (copied) {
            const place = {
              inlineNodeId: node.id,
              blockIds: [blockId],
              ...(around !== undefined && { parentId: around }),
            }
            added.push({ ...recordOfCopy(copied, isStruck), id: id!, ...place })
          }
          visit(childrenOf(node) ?? [], isStruck || isDeletion(node), id ?? around)
        }
      }
      visit(children, false)
    }
    const own = document.contentControls.map((control) => {
      const theirs = this.refilled.get(control.id)
      if (!theirs) return control
      const { checkBox, date, importedShowingPlaceholder: isAsking } = theirs
      const { importedShowingPlaceholder: _, ...rest } = control
      return {
        ...rest,
        ...(checkBox && { checkBox }),
        ...(date && { date }),
        ...(isAsking && { importedShowingPlaceholder: isAsking }),
      }
    })
    return { ...document, contentControls: [...own, ...added] }
  }
}
