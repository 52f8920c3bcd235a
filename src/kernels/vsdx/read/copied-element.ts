import { shiftElement, type VsdxElement, vsdxLooksEqual } from '@/diagram/model'

/** Copies of the file's shapes follow the formulas of their source. */

const membersOf = (element: VsdxElement) => (element.kind === 'image' ? undefined : element.children)

/** The element under the numbers of another one, with its members; nothing where they have other members. */
export function withNumbersOf<T extends VsdxElement>(element: T, other: VsdxElement): T | undefined {
  const numbered = { ...element, id: other.id, sourceShapeId: other.sourceShapeId }
  const [members = [], others = []] = [membersOf(element), membersOf(other)]
  if (members.length !== others.length) return undefined
  if (!members.length) return numbered
  const children = members.flatMap((member, i) => withNumbersOf(member, others[i]!) ?? [])
  return children.length === members.length ? { ...numbered, children } : undefined
}

/** What copies have from their source whatever they say, and however they are painted. */
const MAKE = ['x', 'y', 'width', 'height', 'rotation', 'masterId', 'geometry', 'cornerRadius'] as const

function isMadeLike(one: VsdxElement, other: VsdxElement): boolean {
  if (one.kind !== other.kind) return false
  const [members = [], others = []] = [membersOf(one), membersOf(other)]
  const fields = [one, other] as unknown as readonly Record<string, unknown>[]
  return (
    members.length === others.length &&
    (one.kind === 'connector' || MAKE.every((name) => vsdxLooksEqual(fields[0]![name], fields[1]![name]))) &&
    members.every((member, i) => isMadeLike(member, others[i]!))
  )
}

/** Whether a group that comes from the clipboard is a copy of this one. */
export const isCopyOf = (group: VsdxElement, source: VsdxElement): boolean =>
  group.width === source.width && isMadeLike(shiftElement(group, source.x - group.x, source.y - group.y), source)
