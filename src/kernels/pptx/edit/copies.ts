import { isInheritedProjection, type PptxAnimation, type PptxElement, type PptxSlide } from '@/presentation/model'
import type { GivenIds } from './deck-edit'

/** Names of new things in the place of old ones, wherever records refer to them. */
export interface Renaming {
  readonly elements: ReadonlyMap<string, string>
  readonly groups: ReadonlyMap<string, string>
}

export function renamedElement(element: PptxElement, { elements, groups }: Renaming): PptxElement {
  const id = elements.get(element.id) ?? element.id
  const group = element.tags?.editorGroupId
  const next = {
    ...element,
    id,
    ...(group !== undefined && { tags: { ...element.tags, editorGroupId: groups.get(group) ?? group } }),
  }
  if (next.type !== 'shape' || !next.connector) return next
  // An end that was glued to something outside the copy is free.
  const end = (one: NonNullable<typeof next.connector>['start']) => {
    if (one.elementId === undefined) return one
    const target = elements.get(one.elementId)
    return target === undefined ? { x: one.x, y: one.y } : { ...one, elementId: target }
  }
  const { connector } = next
  return { ...next, connector: { ...connector, start: end(connector.start), end: end(connector.end) } }
}

export function shifted(element: PptxElement, dx: number, dy: number): PptxElement {
  // What stands elsewhere than its layout wants has a place of its own.
  const { sourceTransform: _, ...placed } = element
  const moved = { ...(dx || dy ? placed : element), x: element.x + dx, y: element.y + dy } as PptxElement
  if (moved.type !== 'shape' || !moved.connector) return moved
  const { connector } = moved
  const end = (one: typeof connector.start) => ({ ...one, x: one.x + dx, y: one.y + dy })
  return { ...moved, connector: { ...connector, start: end(connector.start), end: end(connector.end) } }
}

/** Copies have no place in the package, but keep what their content is found by. */
export function withoutSource(element: PptxElement): PptxElement {
  const { creationId: _, ...rest } = element
  return rest
}

export const renamedAnimation = (animation: PptxAnimation, { elements, groups }: Renaming): PptxAnimation => {
  const renamed = (id: string | undefined) =>
    id === undefined ? undefined : (elements.get(id) ?? groups.get(id) ?? id)
  const { targetElementId, triggerTargetElementId } = animation
  return {
    ...animation,
    ...(targetElementId !== undefined && { targetElementId: renamed(targetElementId)! }),
    ...(triggerTargetElementId !== undefined && { triggerTargetElementId: renamed(triggerTargetElementId)! }),
  }
}

export interface CopyIds {
  readonly elements: GivenIds
  readonly groups: GivenIds
}

/** A slide as another one, with ids of its own. What shows through from the layout gets no given id. */
export function copiedSlide(slide: PptxSlide, id: string, ids: CopyIds): PptxSlide {
  const elements = new Map<string, string>()
  const groups = new Map<string, string>()
  const moved = (old: string) => (old.startsWith(`${slide.id}.`) ? id + old.slice(slide.id.length) : undefined)
  const used = new Set<string>()
  let number = 1
  const fresh = (old: string, given: string | undefined) => {
    let next = given ?? moved(old)
    while (next === undefined || used.has(next)) next = `${id}.${++number}`
    used.add(next)
    return next
  }
  for (const element of slide.elements) {
    elements.set(element.id, fresh(element.id, isInheritedProjection(element) ? undefined : ids.elements.take()))
    const group = element.tags?.editorGroupId
    if (group !== undefined && !groups.has(group))
      groups.set(group, ids.groups.take() ?? moved(group) ?? `${id}.${group}`)
  }
  const renaming = { elements, groups }
  const { sourceId: _, path: __, creationId: ___, notes: words, notesSlide, ...rest } = slide
  // An empty page of notes is made when there is something to write.
  const hasNotes =
    words?.some(({ runs }) => runs.length > 0) === true ||
    notesSlide?.elements.some(({ placeholder }) => !placeholder) === true
  const notes = hasNotes ? notesSlide : undefined
  const copyOf = slide.path ?? slide.copyOf
  return {
    ...rest,
    id,
    ...(copyOf !== undefined && { copyOf }),
    elements: slide.elements.map((element) => renamedElement(element, renaming)),
    ...(hasNotes && words && { notes: words }),
    ...(notes && {
      notesSlide: { ...notes, elements: notes.elements.map((one) => ({ ...one, id: moved(one.id) ?? one.id })) },
    }),
    ...(slide.animations && { animations: slide.animations.map((one) => renamedAnimation(one, renaming)) }),
  }
}

/**
 * Records whose links to slides lead to the copies of these. Links to other slides stay within a deck; from elsewhere they
 * would lead nowhere.
 */
export function relinked<Value>(value: Value, copies: ReadonlyMap<string, string>, areOthersHere = false): Value {
  if (Array.isArray(value)) {
    const next = value.map((one) => relinked(one, copies, areOthersHere))
    return next.some((one, index) => one !== value[index]) ? (next as Value) : value
  }
  if (typeof value !== 'object' || value === null) return value
  const record = value as Readonly<Record<string, unknown>>
  const next = Object.entries(record).flatMap(([name, field]) => {
    const isSlide =
      /^(?:hyperlink|hoverHyperlink)$/.test(name) && String(record[`${name}Action`]).endsWith('hlinksldjump')
    if (!isSlide) return [[name, relinked(field, copies, areOthersHere)] as const]
    const copy = copies.get(String(field)) ?? (areOthersHere ? field : undefined)
    return copy === undefined ? [] : [[name, copy] as const]
  })
  const isSame = next.length === Object.keys(record).length && next.every(([name, field]) => field === record[name])
  return isSame ? value : (Object.fromEntries(next) as Value)
}
