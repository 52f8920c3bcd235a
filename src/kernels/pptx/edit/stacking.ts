import type { PptxElement } from '@/presentation/model'
import { withFields } from './themed'

/*
 * The order in which elements lie on one another. Files keep the members of a group together: nothing else may come between
 * them, and none of them may go elsewhere alone.
 */

type Elements = readonly PptxElement[]

/** What is one thing at a depth of grouping: a group there, or a single element. */
function unitsAt(elements: Elements, depth: number): PptxElement[][] {
  const units: PptxElement[][] = []
  for (const element of elements) {
    const group = element.groupPath?.[depth]
    const last = units.at(-1)
    if (group !== undefined && last?.[0]!.groupPath?.[depth] === group) last.push(element)
    else units.push([element])
  }
  return units
}

export type StackingMode = 'bringToFront' | 'bringForward' | 'sendBackward' | 'sendToBack'

/**
 * The new order when chosen elements go up or down. One step leads past the next thing that touches them, else past the next
 * one. Members that are chosen without their group stay in it.
 */
export function arranged(
  elements: Elements,
  isChosen: (element: PptxElement) => boolean,
  mode: StackingMode,
  touches: (one: PptxElement, other: PptxElement) => boolean,
  depth = 0,
): Elements {
  const units = unitsAt(elements, depth).map((members) => {
    const isWhole = members.every(isChosen)
    const isWithin = !isWhole && members.some(isChosen)
    return { isWhole, members: isWithin ? arranged(members, isChosen, mode, touches, depth + 1) : members }
  })
  const [chosen, others] = [units.filter(({ isWhole }) => isWhole), units.filter(({ isWhole }) => !isWhole)]
  if (mode === 'bringToFront') return [...others, ...chosen].flatMap(({ members }) => members)
  if (mode === 'sendToBack') return [...chosen, ...others].flatMap(({ members }) => members)
  const list = mode === 'bringForward' ? [...units] : units.toReversed()
  for (let at = list.length - 1; at >= 0; at--) {
    const unit = list[at]!
    if (!unit.isWhole) continue
    const beyond = list.slice(at + 1).filter(({ isWhole }) => !isWhole)
    const isNear = ({ members }: typeof unit) => members.some((one) => unit.members.some((own) => touches(one, own)))
    const next = beyond.find(isNear) ?? beyond[0]
    if (!next) continue
    list.splice(at, 1)
    list.splice(list.indexOf(next) + 1, 0, unit)
  }
  return (mode === 'bringForward' ? list : list.toReversed()).flatMap(({ members }) => members)
}

/**
 * The order in which an element stands at a place, or just beyond the group there, and what was moved for that: at the end of
 * its own group, all of it.
 */
export function placedAt(
  elements: Elements,
  element: PptxElement,
  index: number,
): { readonly order: Elements; readonly moved: Elements } {
  const at = elements.indexOf(element)
  const path = element.groupPath ?? []
  for (let depth = path.length; depth >= 0 && index !== at; depth--) {
    const isBeside = ({ groupPath }: PptxElement) =>
      path.slice(0, depth).every((group, level) => groupPath?.[level] === group)
    const before = elements.slice(0, elements.findIndex(isBeside))
    const siblings = elements.filter(isBeside)
    const units = unitsAt(siblings, depth)
    const from = units.findIndex((unit) => unit.includes(element))
    const [moved] = units.splice(from, 1)
    let to = from
    let reached = at
    while (index > at && reached < index && units[to]) reached += units[to++]!.length
    while (index < at && reached > index && units[to - 1]) reached -= units[--to]!.length
    if (to === from) continue
    units.splice(to, 0, moved!)
    const order = [...before, ...units.flat(), ...elements.slice(before.length + siblings.length)]
    return { order, moved: moved! }
  }
  return { order: elements, moved: [] }
}

/** An element that no longer belongs to any group. */
export function ungrouped(element: PptxElement): PptxElement {
  const { editorGroupId: _, ...tags } = element.tags ?? {}
  return withFields(element, { groupPath: null, tags: Object.keys(tags).length > 0 ? tags : null }, undefined)
}
