import type { EditableElement } from '@/ooxml'
import { isContainer, standingOn, type VsdxElement } from '@/diagram/model'
import { SheetEditor } from './sheet-editor'

/** What the cell "Relationships" calls the members of a container, and the containers of a member. */
const MEMBERS = 1
const CONTAINERS = 4

type Links = Map<number, number[]>

/** The numbers of a shape's partners by the kind of relationship. */
function readLinks(piece: EditableElement): Links {
  const links: Links = new Map()
  if (!piece.toString().includes('DEPENDSON')) return links
  const formula = new SheetEditor(piece).cell('Relationships')?.attributes.F ?? ''
  for (const [, kind, sheets] of formula.matchAll(/DEPENDSON\((\d+),((?:[^()]|\(\))*)\)/g)) {
    links.set(Number(kind), [
      ...(links.get(Number(kind)) ?? []),
      ...Array.from(sheets!.matchAll(/Sheet\.(\d+)!/g), ([, number]) => Number(number)),
    ])
  }
  return links
}

function writeLinks(piece: EditableElement, links: Links): void {
  const parts = [...links].flatMap(([kind, numbers]) =>
    numbers.length ? `DEPENDSON(${kind},${numbers.map((number) => `Sheet.${number}!SheetRef()`).join(',')})` : [],
  )
  const editor = new SheetEditor(piece)
  if (!parts.length) return editor.remove('Relationships')
  editor.set('Relationships', 0, { formula: `SUM(${parts.join(',')})` })
}

export interface LinkedElements {
  readonly elements: readonly VsdxElement[]
  numberOf(element: VsdxElement): number
}

/**
 * Tells other programs what belongs to which lane or container, so that it moves along there too. Members that the file
 * names stay, unless they were moved out or deleted.
 */
export function linkContainers(
  now: LinkedElements,
  before: LinkedElements,
  pieces: ReadonlyMap<number, EditableElement>,
) {
  const containers = now.elements.filter(isContainer)
  const membersIn = ({ elements, numberOf }: LinkedElements, container: VsdxElement | undefined) =>
    new Set(container ? standingOn(elements, [container]).map(numberOf) : [])
  const former = new Map(before.elements.filter(isContainer).map((one) => [before.numberOf(one), one]))
  const holders: Links = new Map()
  for (const container of containers) {
    const number = now.numberOf(container)
    const piece = pieces.get(number)!
    const links = readLinks(piece)
    const known = links.get(MEMBERS) ?? []
    const [then, here] = [membersIn(before, former.get(number)), membersIn(now, container)]
    const members = [
      ...known.filter((member) => pieces.has(member) && (here.has(member) || !then.has(member))),
      ...[...here].filter((member) => !then.has(member) && !known.includes(member)),
    ]
    for (const member of members) holders.set(member, [...(holders.get(member) ?? []), number])
    if (members.join() !== known.join()) writeLinks(piece, links.set(MEMBERS, members))
    if (!former.has(number)) new SheetEditor(piece).setUserRow('msvStructureType', 'Container')
  }
  if (!containers.length && !former.size) return
  for (const [number, piece] of pieces) {
    const links = readLinks(piece)
    const [known = [], next = []] = [links.get(CONTAINERS), holders.get(number)]
    if (known.toSorted().join() !== next.toSorted().join()) writeLinks(piece, links.set(CONTAINERS, next))
  }
}
