/*
 * Keeps the Relationships cells of containers, lists and their members in step with where shapes
 * stand in the model. For each kind of structure, it compares members before and after the change
 * with those the file names, updates the holders' formulas, and then makes the members point back.
 * Shape numbers join the model to the written pieces, which are changed in place. Formulas are
 * rewritten only where the links differ.
 */
import type { EditableElement } from '@/ooxml'
import { inPhase, isContainer, isList, isPhase, membersOfList, standingOn, type VsdxElement } from '@/diagram/model'
import { SheetEditor } from './sheet-editor'

/** What the cell "Relationships" calls the members of a shape, and for a member what it belongs to. */
const KINDS = [
  {
    structure: 'Container',
    members: 1,
    holders: 4,
    // Lists have a kind of their own below, so they mustn't be handled twice.
    isOne: (element: VsdxElement) => isContainer(element) && !isList(element),
    membersOf: (elements: readonly VsdxElement[], container: VsdxElement) =>
      isPhase(container) ? inPhase(elements, container) : standingOn(elements, [container]),
  },
  { structure: 'List', members: 2, holders: 5, isOne: isList, membersOf: membersOfList },
] as const

type Links = Map<number, number[]>

/** The numbers of a shape's partners by the kind of relationship. */
function readLinks(piece: EditableElement): Links {
  const links: Links = new Map()
  // A cheap test that spares most shapes an editor.
  if (!piece.toString().includes('DEPENDSON')) return links
  const formula = new SheetEditor(piece).cell('Relationships')?.attributes.F ?? ''
  // Allows for the empty brackets of SheetRef():
  // DEPENDSON(1,Sheet.7!SheetRef(),Sheet.9!SheetRef()) gives kind 1 with 7 and 9. Repeated kinds
  // are joined.
  for (const [, kind, sheets] of formula.matchAll(/DEPENDSON\((\d+),((?:[^()]|\(\))*)\)/g)) {
    links.set(Number(kind), [
      ...(links.get(Number(kind)) ?? []),
      ...Array.from(sheets!.matchAll(/Sheet\.(\d+)!/g), ([, number]) => Number(number)),
    ])
  }
  return links
}

/**
 * Builds the formula afresh from all links, so callers must pass on the kinds they don't change.
 * Empty kinds drop out, and with none left the cell goes.
 */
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
 * Tells other programs what belongs to which lane, container or list, so that it moves along there too. Members that
 * the file names stay, unless they were moved out or deleted.
 */
export function linkContainers(
  now: LinkedElements,
  before: LinkedElements,
  pieces: ReadonlyMap<number, EditableElement>,
) {
  // Each kind reads the formulas again, so the second run keeps what the first wrote.
  for (const kind of KINDS) linkMembers(kind, now, before, pieces)
}

function linkMembers(
  { structure, members: membersKind, holders: holdersKind, isOne, membersOf }: (typeof KINDS)[number],
  now: LinkedElements,
  before: LinkedElements,
  pieces: ReadonlyMap<number, EditableElement>,
): void {
  const containers = now.elements.filter(isOne)
  const membersIn = ({ elements, numberOf }: LinkedElements, container: VsdxElement | undefined) =>
    new Set(container && membersOf(elements, container).map(numberOf))
  // Former holders by number, which shows whether a container was there before the change.
  const former = new Map(before.elements.filter(isOne).map((one) => [before.numberOf(one), one]))
  if (!containers.length && !former.size) return
  const holders: Links = new Map()
  for (const container of containers) {
    const number = now.numberOf(container)
    const piece = pieces.get(number)!
    const links = readLinks(piece)
    const written = links.get(membersKind) ?? []
    // A copy still names the members of what it was copied from.
    const known = former.has(number) ? written : []
    const [then, here] = [membersIn(before, former.get(number)), membersIn(now, container)]
    // Say the file names 7, 8 and 9, while 7, 8 and 10 stood inside before and 7, 10 and 11 do
    // now. Then 7 stays, 8 was moved out, 9 stays because it never stood inside, 10 remains
    // unnamed, and 11 is added: 7, 9, 11.
    const members = [
      ...known.filter((member) => pieces.has(member) && (here.has(member) || !then.has(member))),
      ...[...here].filter((member) => !then.has(member) && !known.includes(member)),
    ]
    for (const member of members) holders.set(member, [...(holders.get(member) ?? []), number])
    if (members.join() !== written.join()) writeLinks(piece, links.set(membersKind, members))
    if (!former.has(number)) new SheetEditor(piece).setUserRow('msvStructureType', structure)
  }
  // Has to wait until all containers are done, as a shape can have several holders. It goes
  // through every piece, so shapes without a holder lose their old links; order alone is no
  // difference.
  for (const [number, piece] of pieces) {
    const links = readLinks(piece)
    const [known = [], next = []] = [links.get(holdersKind), holders.get(number)]
    if (known.toSorted().join() !== next.toSorted().join()) writeLinks(piece, links.set(holdersKind, next))
  }
}
