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
  type WordBlock,
  type WordDocument,
} from '@/word/model'

const controlIdOf = (node: InlineNode) => (node.type === 'inlineGroup' ? node.contentControlId : undefined)

/** The data that it is bound to stays in the original's file, and no lock keeps what is struck from going. */
function recordOfCopy(original: ContentControl, isStruck: boolean): ContentControl {
  const { binding, lock, parentId: _, ...control } = original
  const { xpath: __, storeItemId: ___, prefixMappings: ____, ...data } = binding ?? {}
  return { ...control, ...(Object.keys(data).length > 0 && { binding: data }), ...(lock && !isStruck && { lock }) }
}

/** Contents and the like are made anew from the document around them: what is copied of them is text. */
const isGenerated = ({ type }: ContentControl) => /^(?:docPart|tableOfContents|bibliography)/.test(type ?? '')

/** Where blocks and rows stand: the list that holds them, and their place in it. */
function placesOf(document: WordDocument): ReadonlyMap<string, readonly [list: object, index: number]> {
  const places = new Map<string, readonly [object, number]>()
  const visit = (blocks: readonly WordBlock[]) => {
    for (const [index, block] of blocks.entries()) {
      places.set(block.id, [blocks, index])
      if (block.type !== 'table') continue
      for (const [at, row] of block.rows.entries()) {
        places.set(row.id, [block.rows, at])
        for (const cell of row.cells) visit(cell.blocks)
      }
    }
  }
  visit(document.blocks)
  return places
}

/** The control that stands closest round a block. */
const innermostRound = (controls: readonly ContentControl[], blockId: string): string | undefined =>
  controls.findLast(({ inlineNodeId, blockIds }) => inlineNodeId === undefined && blockIds?.includes(blockId))?.id

/** Check boxes, other form fields and all other controls that come from the original into the revised document. */
export class CopiedControls {
  /** The original's records by the names of the copies. */
  private readonly copies = new Map<string, ContentControl>()
  /** The copies of the original's blocks and rows. */
  private readonly blocks = new Map<string, string>()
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
    return this.copyOf(control)
  }

  private copyOf(control: ContentControl): string {
    const isTaken = (name: string) =>
      this.copies.has(name) || this.revised.contentControls.some((one) => one.id === name)
    let name = control.id
    for (let next = Number(name) || 1; isTaken(name);) name = String(++next)
    this.copies.set(name, control)
    return name
  }

  /** Notes that a block or a row of the original came over under another name. */
  noteCopy(id: string, copy: string): void {
    this.blocks.set(id, copy)
  }

  /** Those round whole paragraphs, tables and rows. Nothing is put round what came over only in part. */
  private roundBlocks(document: WordDocument): readonly ContentControl[] {
    const around = this.original.contentControls.filter((one) => one.inlineNodeId === undefined && !isGenerated(one))
    if (this.blocks.size === 0 || around.length === 0) return []
    const places = placesOf(document)
    const present = (ids: readonly string[] = []) =>
      ids.flatMap((id) => {
        const copy = this.blocks.get(id)
        return copy !== undefined && places.has(copy) ? [copy] : []
      })
    const staying = new Set(
      paragraphsOf(document).flatMap((one) => (one.markRevision?.type === 'delete' ? [] : one.id)),
    )
    const names = new Map<string, string>()
    return around.flatMap((control) => {
      const { rowIds, blockIds = [], rootBlockIds = blockIds } = control
      const held = rowIds ?? rootBlockIds
      const [copies, inside] = [present(held), present(blockIds)]
      const [list, first] = places.get(copies[0] ?? '') ?? []
      const isWhole = copies.length === held.length && inside.length === blockIds.length
      const isOnePiece = copies.every((id, at) => places.get(id)![0] === list && places.get(id)![1] === first! + at)
      const parent = names.get(control.parentId ?? '')
      if (!list || !isWhole || !isOnePiece || (control.type === 'repeatingSectionItem' && !parent)) return []
      const id = this.copyOf(control)
      names.set(control.id, id)
      const parentId = parent ?? innermostRound(document.contentControls, inside[0]!)
      return {
        ...recordOfCopy(control, !inside.some((one) => staying.has(one))),
        id,
        ...(parentId !== undefined && { parentId }),
        blockIds: inside,
        ...(rowIds ? { rowIds: copies } : { rootBlockIds: copies }),
      }
    })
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
    const added = [...this.roundBlocks(document)]
    if (this.copies.size === 0) return document
    const round = [...document.contentControls, ...added]
    for (const { id: blockId, children } of paragraphsOf(document)) {
      const visit = (nodes: readonly InlineNode[], isStruck: boolean, around?: string) => {
        for (const node of nodes) {
          const id = controlIdOf(node)
          const copied = id === undefined ? undefined : this.copies.get(id)
          if (copied) {
            const parentId = around ?? innermostRound(round, blockId)
            const place = {
              inlineNodeId: node.id,
              blockIds: [blockId],
              ...(parentId !== undefined && { parentId }),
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
