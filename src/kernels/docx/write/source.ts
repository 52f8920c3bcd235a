import { type InlineNode, type TextFormat, type WordBlock, walkBlocks } from '@/word/model'
import { BlockReader } from '../read/blocks'
import type { BodySource } from '../read/body-source'
import { openHeader, type Origin, type ReadContext, type SourcePart } from '../read/context'
import { readTextFormat } from '../read/formats'
import { childOf, parseElement, readElement, scanXml, type XmlElement } from '../xml/element'
import type { PropertySource } from './property-table'

/** A node as it was read, with its markup. */
export interface SourceNode {
  readonly node: InlineNode
  readonly xml: string
  readonly part: SourcePart
  readonly run?: SourceRun
}

/** The run that a node's markup stands in. */
export interface SourceRun {
  /** Tells runs apart. */
  readonly key: string
  readonly startTag: string
  readonly properties: XmlElement | undefined
  readonly format: TextFormat
  readonly source: string
}

export interface SourceElement {
  readonly element: XmlElement
  readonly source: string
  /** Undefined for stretches of the body. */
  readonly part?: SourcePart
}

/** One child of the body, or a whole other part, read once more. */
class SourceTree {
  readonly nodes = new Map<string, Origin>()
  readonly blocks = new Map<string, WordBlock>()

  constructor(
    readonly part: SourcePart,
    readonly root: XmlElement,
    readonly prefix: string,
  ) {}

  element(path: string): XmlElement | undefined {
    let at: XmlElement | undefined = this.root
    const rest = path.slice(this.prefix.length + 1)
    if (rest !== '') for (const index of rest.split('.')) at = at?.children[Number(index)]
    return at
  }
}

/** Several nodes may begin at one element: a field and its first piece, a bookmark and its start. */
const keyOf = (node: InlineNode) => `${node.type} ${node.sourcePath}`

/** So many trees are kept: the blocks that are written together mostly come from the same place. */
const KEPT = 64

/** Finds the markup that nodes were read from, while a package is written. */
export class SourceIndex {
  private readonly trees = new Map<string, SourceTree | undefined>()
  private readonly rootTag: string

  constructor(
    private readonly context: ReadContext,
    private readonly body: BodySource,
  ) {
    this.rootTag = /<(?:[\w.-]+:)?document\b[^>]*>/.exec(body.part.source)?.[0] ?? '<document>'
  }

  node(node: InlineNode): SourceNode | undefined {
    const tree = node.sourcePath === undefined ? undefined : this.tree(node.sourcePath)
    const origin = tree?.nodes.get(keyOf(node))
    if (!tree) return undefined
    const { source } = tree.part
    if (!origin) {
      // Marks between blocks are read with the paragraph behind them.
      const mark =
        node.type === 'inlineGroup' && node.children.length === 0 ? tree.element(node.sourcePath!) : undefined
      return mark && { node, xml: source.slice(mark.start, mark.end), part: tree.part }
    }
    return {
      node: origin.node,
      xml: source.slice(origin.start, origin.end),
      part: tree.part,
      ...(origin.run && { run: this.run(tree, origin.run) }),
    }
  }

  private readonly runProperties = new Map<string, PropertySource<TextFormat>>()

  /** The properties that a format brings with it from where it was read. */
  propertiesOf({ __docxRunProperties: source }: TextFormat): PropertySource<TextFormat> | undefined {
    if (source === undefined) return undefined
    let known = this.runProperties.get(source)
    if (!known) {
      const element = parseElement(source)
      known = { element, source, value: readTextFormat(this.context.theme, element) }
      this.runProperties.set(source, known)
    }
    return known
  }

  /** The element that a record was read from. */
  element(path: string | undefined): SourceElement | undefined {
    const tree = path === undefined ? undefined : this.tree(path)
    const element = tree?.element(path!)
    return element && { element, source: tree!.part.source, part: tree!.part }
  }

  /** A block as it was read. Labels of lists may differ. */
  block(path: string | undefined): WordBlock | undefined {
    return path === undefined ? undefined : this.tree(path)?.blocks.get(path)
  }

  private run(tree: SourceTree, run: XmlElement): SourceRun {
    const { source } = tree.part
    return {
      key: `${tree.prefix} ${run.start}`,
      startTag: source.slice(run.start, run.contentStart).replace(/\/>$/, '>'),
      properties: childOf(run, 'w:rPr'),
      format: this.context.textFormat(tree.part, run),
      source,
    }
  }

  private tree(path: string): SourceTree | undefined {
    const prefix = /^body-[^.]*|^.*?\.xml/i.exec(path)?.[0]
    if (prefix === undefined) return undefined
    let tree = this.trees.get(prefix)
    if (!tree && !this.trees.has(prefix)) {
      tree = prefix.startsWith('body-') ? this.readBodyChild(prefix) : this.readPart(prefix)
      if (this.trees.size >= KEPT) this.trees.delete(this.trees.keys().next().value!)
      this.trees.set(prefix, tree)
    }
    return tree
  }

  /** A child of the body between two places, which isn't kept. */
  bodyChild(start: number, end: number): SourceElement {
    // The prefixes of the markup are declared at the part's root.
    const source = this.rootTag + this.body.part.source.slice(start, end)
    const xml = scanXml(source)
    xml.next()
    while (xml.next() && xml.kind !== 'start');
    return { element: readElement(xml), source }
  }

  private readBodyChild(path: string): SourceTree | undefined {
    const place = this.body.children.get(path)
    if (!place) return undefined
    const { element, source } = this.bodyChild(...place)
    const rest = () => this.body.part.source.slice(place[1])
    const tree = new SourceTree({ ...this.body.part, source, rest }, element, path)
    this.fill(tree, (reader) => reader.read(element, path))
    return tree
  }

  private readPart(path: string): SourceTree | undefined {
    const part = openHeader(this.context.file, path, this.body.part)
    if (part.source === '') return undefined
    const root = parseElement(part.source)
    const tree = new SourceTree(part, root, path)
    this.fill(tree, (reader) => {
      for (const [index, child] of root.children.entries()) {
        if (child.name === 'w:p' || child.name === 'w:tbl' || child.name === 'w:sdt')
          reader.read(child, `${path}.${index}`)
        else reader.readAll(child.children, `${path}.${index}`)
      }
    })
    return tree
  }

  private fill(tree: SourceTree, read: (reader: BlockReader) => void): void {
    const { context } = this
    const open = new Map(context.openComments)
    context.openComments.clear()
    context.onOrigin = (origin) => tree.nodes.set(keyOf(origin.node), origin)
    try {
      const reader = new BlockReader(context, tree.part)
      read(reader)
      walkBlocks(reader.finish(), (block) => {
        if (block.sourcePath !== undefined) tree.blocks.set(block.sourcePath, block)
      })
    } finally {
      delete context.onOrigin
      context.openComments.clear()
      for (const [id, state] of open) context.openComments.set(id, state)
    }
  }
}

/** Names that reading anew may choose otherwise. */
const CHOSEN = new Set(['id', 'revisionId', 'move', 'numbering', 'generatedList', 'generatedListEnd'])

type Fields = Readonly<Record<string, unknown>>

/** Whether two records say the same, so that the markup of one serves for both. */
export function saysTheSame(a: unknown, b: unknown): boolean {
  if (a === b) return true
  if (typeof a !== 'object' || typeof b !== 'object' || a === null || b === null) return false
  if (Array.isArray(a))
    return Array.isArray(b) && a.length === b.length && a.every((one, index) => saysTheSame(one, b[index]))
  const [one, other] = [a as Fields, b as Fields]
  for (const key in one) if (!CHOSEN.has(key) && !saysTheSame(one[key], other[key])) return false
  for (const key in other) if (!CHOSEN.has(key) && other[key] !== undefined && one[key] === undefined) return false
  return true
}
