import { parseElement, type XmlElement } from '../xml/element'

interface Change {
  readonly start: number
  readonly end: number
  readonly xml: string
}

/** A part whose children are exchanged one by one; everything between them stays as it is. */
export class SourcePartEdit {
  readonly root: XmlElement
  private readonly changes: Change[] = []

  constructor(readonly source: string) {
    this.root = parseElement(source)
  }

  replace({ start, end }: XmlElement, xml: string): void {
    this.changes.push({ start, end, xml })
  }

  /** Puts an element behind the last child that the schema wants before it. */
  insert(xml: string, order: readonly string[] = []): void {
    const name = /^<([^\s/>]+)/.exec(xml)?.[1] ?? ''
    const rank = order.indexOf(name)
    const before = this.root.children.findLast((child) => rank < 0 || order.indexOf(child.name) <= rank)
    const at = before ? before.end : this.root.contentStart
    this.changes.push({ start: at, end: at, xml })
  }

  /** Puts an element at the end of another's content. */
  insertInto(parent: XmlElement, xml: string): void {
    this.changes.push({ start: parent.contentEnd, end: parent.contentEnd, xml })
  }

  /** Exchanges the child of that name, adds it, or removes it when the text is empty. */
  set(name: string, xml: string, order: readonly string[] = []): void {
    const child = this.root.children.find((one) => one.name === name)
    if (child) this.replace(child, xml)
    else if (xml) this.insert(xml, order)
  }

  toString(): string {
    const { root, source } = this
    const changes = this.changes
      .map((change, index) => ({ ...change, index }))
      .sort((a, b) => a.start - b.start || a.index - b.index)
    if (changes.length === 0) return source
    // An empty root is a single tag.
    const isBare = root.contentStart === root.end
    let out = ''
    let from = 0
    for (const { start, end, xml } of changes) {
      out += source.slice(from, start) + xml
      from = end
    }
    if (!isBare) return out + source.slice(from)
    const tag = source.slice(root.start, root.end)
    const name = /^<([^\s/>]+)/.exec(tag)![1]
    const content = changes.map((change) => change.xml).join('')
    return `${source.slice(0, root.start)}${tag.replace(/\s*\/>$/, '>')}${content}</${name}>${source.slice(root.end)}`
  }
}
