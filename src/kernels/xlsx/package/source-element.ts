import { attributeText } from '@/ooxml'
import type { XmlNode } from './xml-tree'

/**
 * An element of a part that is written anew. What isn't set stays exactly as the file has it: unknown attributes,
 * unknown children, their order and white space.
 */
export class SourceElement {
  private readonly name: string
  private tag: string
  private readonly children: { name: string; xml: string }[]
  private readonly prefix: string

  /** `node` is undefined for an element that the file doesn't have. `prefix` is the main namespace's, often "". */
  constructor(source: string, node: XmlNode | undefined, name: string, prefix = '') {
    this.prefix = prefix && `${prefix}:`
    this.name = node ? /^<([^\s/>]+)/.exec(source.slice(node.start, node.end))![1]! : this.prefix + name
    this.tag = node ? source.slice(node.start, node.contentStart).replace(/\/?>$/, '').trimEnd() : `<${this.name}`
    this.children = []
    let at = node?.contentStart ?? 0
    for (const child of node?.children ?? []) {
      this.children.push({ name: child.name, xml: source.slice(at, child.end) })
      at = child.end
    }
    const rest = node ? source.slice(at, node.contentEnd) : ''
    if (rest) this.children.push({ name: '', xml: rest })
  }

  /** Sets an attribute; undefined removes it. */
  set(name: string, value: string | number | boolean | undefined): this {
    const written = value === undefined ? '' : typeof value === 'boolean' ? (value ? '1' : '0') : String(value)
    const attribute = new RegExp(`\\s${name.replace(/[.\\-]/g, '\\$&')}\\s*=\\s*(?:"[^"]*"|'[^']*')`)
    const next = value === undefined ? '' : ` ${name}="${attributeText(written)}"`
    this.tag = attribute.test(this.tag) ? this.tag.replace(attribute, () => next) : this.tag + next
    return this
  }

  /**
   * Puts an element in the place of the children of that name, or removes them when it is empty. A new one goes where
   * `order`, the schema's list of children, wants it.
   */
  setChild(name: string, xml: string, order: readonly string[] = []): this {
    const at = this.children.findIndex((child) => child.name === name)
    for (let i = this.children.length - 1; i >= 0; i--) if (this.children[i]!.name === name) this.children.splice(i, 1)
    if (!xml) return this
    const rank = order.indexOf(name)
    const next = this.children.findIndex((child) => !child.name || order.indexOf(child.name) > rank)
    this.children.splice(at >= 0 ? at : next >= 0 ? next : this.children.length, 0, { name, xml })
    return this
  }

  /** True when it has neither attributes nor content, so that it can be left out. */
  get isBare(): boolean {
    return this.tag === `<${this.name}` && this.children.every((child) => !child.xml.trim())
  }

  toString(): string {
    const content = this.children.map((child) => child.xml).join('')
    return content ? `${this.tag}>${content}</${this.name}>` : `${this.tag}/>`
  }
}
