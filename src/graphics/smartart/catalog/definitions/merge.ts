import type { DefinitionElement } from '../../definition/definition-element'

/** One way of a `choose`, with what stands in it. */
interface Branch {
  readonly test: DefinitionElement
  readonly content: readonly DefinitionElement[]
}

const of = (element: DefinitionElement, children: readonly DefinitionElement[]): DefinitionElement => ({
  ...element,
  children,
})

/** The names of the layout nodes in an element. */
function nodeNames(element: DefinitionElement): string {
  if (element.name === 'layoutNode') return element.attributes.name ?? ''
  return element.children.map(nodeNames).filter(Boolean).join(' ')
}

/** Elements of one key stand for the same layout nodes. What holds none has no key. */
function keyOf(element: DefinitionElement): string | undefined {
  const names = nodeNames(element)
  if (!names) return undefined
  const tests = element.name === 'choose' ? element.children.map(({ name, attributes }) => [name, attributes]) : []
  return JSON.stringify([element.name, element.attributes, tests, element.name === 'layoutNode' ? '' : names])
}

/** Tests that say the same wherever they stand, and not only of the node at hand. */
const isGeneral = ({ attributes }: DefinitionElement) =>
  !attributes.func || attributes.func === 'var' || /^root\b/.test(attributes.axis ?? '')

const choice = (branches: readonly Branch[]): DefinitionElement[] =>
  branches.some(({ content }) => content.length > 0)
    ? [{ name: 'choose', attributes: {}, children: branches.map(({ test, content }) => of(test, content)) }]
    : []

/** What the branches have in common stands outside them; inside stays what makes the difference. */
function joined(branches: readonly Branch[]): DefinitionElement[] {
  const keyed = branches.map(({ content }) => new Map(content.map((one) => [keyOf(one), one])))
  const bare = branches.map(({ test, content }) => ({ test, content: content.filter((one) => !keyOf(one)) }))
  const longest = keyed.toSorted((a, b) => b.size - a.size)[0]!
  const keys = new Set([...longest.keys(), ...keyed.flatMap((map) => [...map.keys()])])
  keys.delete(undefined)
  const looks = new Set(bare.map(({ content }) => JSON.stringify(content)))
  const common = looks.size === 1 ? bare[0]!.content : choice(bare)
  return [
    ...common,
    ...[...keys].flatMap((key): DefinitionElement[] => {
      const found = keyed.map((map) => map.get(key))
      const apart = () => choice(branches.map(({ test }, i) => ({ test, content: found[i] ? [found[i]] : [] })))
      if (found.includes(undefined)) return apart()
      const all = found as DefinitionElement[]
      const [first] = all
      if (new Set(all.map((one) => JSON.stringify(one))).size === 1) return [first!]
      const inside = (lists: readonly (readonly DefinitionElement[])[]) =>
        joined(branches.map(({ test }, i) => ({ test, content: lists[i]! })))
      if (first!.name === 'layoutNode') return [of(first!, inside(all.map(({ children }) => children)))]
      if (first!.name === 'choose') {
        const ways = first!.children.map((way, i) => of(way, inside(all.map(({ children }) => children[i]!.children))))
        return [of(first!, ways)]
      }
      // A loop looks at other nodes, of which a test may say something else.
      const isSafe = branches.every(({ test }) => isGeneral(test))
      return isSafe ? [of(first!, inside(all.map(({ children }) => children)))] : apart()
    }),
  ]
}

/** The same definition with each layout node in one place, as programs expect it. */
export function withSingleNodes(element: DefinitionElement): DefinitionElement {
  const children = element.children.map(withSingleNodes).flatMap((child) => {
    if (child.name !== 'choose' || !nodeNames(child)) return [child]
    const branches = child.children.map((test) => ({ test, content: test.children }))
    const isComplete = branches.at(-1)!.test.name === 'else'
    return isComplete ? joined(branches) : [child]
  })
  return of(element, children)
}
