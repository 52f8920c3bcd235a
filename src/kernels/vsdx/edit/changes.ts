import type {
  ShapeGeometryPath,
  VsdxConnector,
  VsdxElement,
  VsdxShape,
  VsdxTextContent,
  VsdxTextFormat,
} from '@/diagram/model'
import { isBareGroup, parsePathData, pathBounds, vsdxDeepEqual, withWords } from '@/diagram/model'
import { isNoPaint } from '../sheet/palette'
import { followBox } from './element-geometry'
import { PAPER } from './label-grounds'
import { followData } from './shown-fields'

type Fields = Record<string, unknown>

/**
 * The value with all parts of `known` that it only says again. Whether something has changed is told by that, and what
 * others have changed in a shared drawing comes as a copy.
 */
function asKnown(value: unknown, known: unknown): unknown {
  if (value === known || typeof value !== 'object' || typeof known !== 'object' || !value || !known) return value
  const before = known as Fields
  const idOf = (part: unknown) => (part as { readonly id?: unknown } | null)?.id
  const partOf = (name: string, part: unknown) => {
    const id = Array.isArray(known) ? idOf(part) : undefined
    return (id !== undefined && (known as unknown[]).find((one) => idOf(one) === id)) || before[name]
  }
  const parts = Object.entries(value).map(([name, part]) => [name, asKnown(part, partOf(name, part))] as const)
  const isSame =
    Array.isArray(value) === Array.isArray(known) &&
    parts.length === Object.keys(known).length &&
    parts.every(([name, part]) => name in known && part === before[name])
  if (isSame) return known
  return Array.isArray(value) ? parts.map(([, part]) => part) : Object.fromEntries(parts)
}

/** The record with new values; those that are undefined or null, or named to be removed, are gone. */
export function merged<T extends object>(record: T, changes: object, unset: readonly string[] = []): T {
  const next = { ...record } as Fields
  for (const [name, value] of Object.entries(changes)) {
    if (value === undefined || value === null) delete next[name]
    else next[name] = asKnown(value, next[name])
  }
  for (const name of unset) delete next[name]
  return next as T
}

/**
 * What callers expect to keep up when they change one thing: members and outline with the box, the paint of an
 * outline's own paths, and a text with its formats. `changed` are the names of the fields that were given.
 */
export function followChanges(before: VsdxElement, after: VsdxElement, changed: ReadonlySet<string>): VsdxElement {
  if (after.kind === 'image') return after
  // Dashes that are chosen take the place of a pattern that only files name.
  const isDashed = changed.has('dashPattern') && !changed.has('linePatternCode')
  const seen = seenInItsColors(isDashed ? merged(after, {}, ['linePatternCode']) : after, changed)
  let next: VsdxElement = followText(before as VsdxTextContent, seen, changed)
  if (next.kind === 'connector' && !(before as VsdxTextContent).text) next = withReadableLabel(next)
  if (changed.has('children')) next = followMembers(before, next)
  if (next.kind !== 'shape' || before.kind !== 'shape') return next
  next = followBox(before, next)
  if (changed.has('shapeData')) next = followData(before, next)
  return changed.has('geometry') ? next : followPaint(before, next, changed)
}

/** The line stops at a new label, as it does while it is typed. */
export const withReadableLabel = (connector: VsdxConnector): VsdxConnector =>
  connector.text && !connector.textBox?.background && isNoPaint(connector.textBackground ?? 'none')
    ? { ...merged(connector, {}, ['textBackgroundOpacity']), textBackground: PAPER }
    : connector

/** A colour that is chosen can be seen, though the line or filling was wholly transparent before. */
function seenInItsColors<T extends VsdxElement>(element: T, changed: ReadonlySet<string>): T {
  const { stroke, strokeOpacity, fill, fillOpacity } = element as Partial<VsdxShape>
  const isHidden = (name: string, color: string | undefined, opacity: number | undefined) =>
    opacity === 0 && changed.has(name) && !changed.has(`${name}Opacity`) && !isNoPaint(color ?? 'none')
  const unset = [
    ...(isHidden('stroke', stroke, strokeOpacity) ? ['strokeOpacity'] : []),
    ...(isHidden('fill', fill, fillOpacity) ? ['fillOpacity'] : []),
  ]
  return unset.length ? merged(element, {}, unset) : element
}

const PLACE = ['x', 'y', 'width', 'height'] as const

/**
 * What was changed about members is followed as on the page. Those that were sent back as they were count as not sent,
 * and those that were placed anew are as their sender wants them.
 */
function followMembers<T extends VsdxShape | VsdxConnector>(before: VsdxElement, after: T): T {
  const members = before.kind === 'image' ? undefined : before.children
  if (!members || !after.children) return after
  const known = new Map(members.map((member) => [member.id, member]))
  const children = after.children.map((member) => {
    const old = known.get(member.id)
    if (old?.kind !== member.kind) return member
    const [was, is] = [old as unknown as Fields, member as unknown as Fields]
    const changed = Object.keys({ ...was, ...is }).filter((name) => !vsdxDeepEqual(was[name], is[name]))
    if (!changed.length) return old
    return PLACE.some((name) => changed.includes(name)) ? member : followChanges(old, member, new Set(changed))
  })
  const isSame = children.length === members.length && children.every((child, i) => child === members[i])
  return { ...after, children: isSame ? members : children }
}

/** What makes the parts beneath it lighter or darker works on every colour. */
const isShade = ({ fill = '', fillOpacity = 1 }: ShapeGeometryPath): boolean =>
  fillOpacity < 0.5 && /^#(?:0{6}|f{6})$/i.test(fill)

/** What a group without an outline hands on to its members. */
export const PAINTS = [
  'fill',
  'fillOpacity',
  'fillGradient',
  'fillPatternCode',
  'fillBackground',
  'fillBackgroundOpacity',
  'stroke',
  'strokeWidth',
  'strokeOpacity',
  'dashPattern',
  'linePatternCode',
  'lineCap',
] as const satisfies readonly (keyof VsdxShape)[]

/** Nothing of it is painted but its text, though there may be an outline around that. */
const isOnlyText = (element: VsdxElement): boolean =>
  element.kind === 'shape' &&
  (element.children ?? []).every(isOnlyText) &&
  (Boolean(element.text) || !(element.geometry || element.path)) &&
  element.fill === 'none' &&
  element.stroke === 'none'

interface Part {
  readonly fill: string | undefined
  readonly isLined: boolean
  readonly box: Readonly<Record<'left' | 'top' | 'right' | 'bottom', number>> | undefined
}

/** The parts that can't be told from what they lie on once both have one filling, such as the figure of a sign. */
function signsAmong(parts: readonly Part[]): ReadonlySet<number> {
  const signs = new Set<number>()
  const plates: Part[] = []
  for (const [index, part] of parts.entries()) {
    const { fill, isLined, box } = part
    if (!fill || !box || isNoPaint(fill)) continue
    const isOn = ({ fill: beneath, box: plate }: Part) =>
      fill !== beneath &&
      box.left >= plate!.left &&
      box.top >= plate!.top &&
      box.right <= plate!.right &&
      box.bottom <= plate!.bottom
    if (!isLined && plates.some(isOn)) signs.add(index)
    else plates.push(part)
  }
  return signs
}

const isLined = ({ stroke, strokeOpacity }: Pick<VsdxShape, 'stroke' | 'strokeOpacity'>) =>
  !isNoPaint(stroke) && strokeOpacity !== 0

/** A group counts as the first of its members that is filled. */
function memberPart(member: VsdxElement): Part {
  if (member.kind !== 'shape') return { fill: undefined, isLined: true, box: undefined }
  const { x, y, width, height, fill } = member
  const box = { left: x, top: y, right: x + width, bottom: y + height }
  if (!showsMembersOnly(member)) return { fill, isLined: isLined(member), box }
  const filled = member.children!.map(memberPart).find((part) => part.fill && !isNoPaint(part.fill))
  return { fill: filled?.fill, isLined: filled?.isLined ?? true, box }
}

/** It may have an outline of its own, but only its members are painted. */
const showsMembersOnly = (shape: VsdxShape): boolean =>
  isBareGroup(shape) ||
  Boolean(
    shape.children?.length &&
    shape.geometry?.paths.every(
      ({ noFill, noLine }) => (noFill || isNoPaint(shape.fill)) && (noLine || isNoPaint(shape.stroke)),
    ),
  )

/** There is nothing to paint of the group but its members. What they have isn't said twice. */
function paintMembers(before: VsdxShape, after: VsdxShape, changed: ReadonlySet<string>): VsdxShape {
  const names = PAINTS.filter((name) => changed.has(name))
  if (!names.length || !after.children) return after
  const unset = names.filter((name) => after[name] === undefined)
  const paint = Object.fromEntries(names.map((name) => [name, after[name]]))
  const paintable: readonly VsdxElement[] = after.children.filter(({ kind }) => kind !== 'image')
  const drawn = paintable.filter((child) => !isOnlyText(child))
  const painted = new Set(drawn.length ? drawn : paintable)
  const signs = changed.has('fill') ? signsAmong(after.children.map(memberPart)) : new Set()
  const children = after.children.map((child, index) =>
    painted.has(child) && !signs.has(index) ? followChanges(child, merged(child, paint, unset), new Set(names)) : child,
  )
  const own = isBareGroup(before) ? Object.fromEntries(PAINTS.map((name) => [name, before[name]])) : {}
  return { ...merged(after, own), children }
}

function pathPart(path: ShapeGeometryPath, { fill, stroke, strokeOpacity }: VsdxShape): Part {
  return {
    fill: path.noFill || path.transform ? undefined : (path.fill ?? fill),
    isLined:
      !path.noLine && isLined({ stroke: path.stroke ?? stroke, strokeOpacity: path.strokeOpacity ?? strokeOpacity }),
    box: pathBounds(parsePathData(path.d)),
  }
}

function followPaint(before: VsdxShape, after: VsdxShape, changed: ReadonlySet<string>): VsdxShape {
  // A colour that is chosen for the whole shape takes the place of its gradient.
  if (changed.has('fill') && !changed.has('fillGradient') && after.fill !== before.fill && after.fillGradient) {
    return followPaint(before, merged(after, {}, ['fillGradient']), changed)
  }
  if (showsMembersOnly(before)) return paintMembers(before, after, changed)
  const names = (['fill', 'stroke', 'strokeWidth'] as const).filter(
    (name) => changed.has(name) && after[name] !== before[name],
  )
  const { geometry } = after
  if (!names.length || !geometry) return after
  const isFilled = names.includes('fill') && geometry.paths.length > 1
  const signs = isFilled ? signsAmong(geometry.paths.map((path) => pathPart(path, before))) : new Set()
  const paths = geometry.paths.map((path, index) => {
    if (isShade(path) || signs.has(index)) return path
    const own = names.filter((name) => path[name] !== undefined && !(name === 'fill' ? path.noFill : path.noLine))
    if (!own.length) return path
    return { ...path, ...Object.fromEntries(own.map((name) => [name, after[name]])) }
  })
  return paths.some((path, i) => path !== geometry.paths[i]) ? { ...after, geometry: { ...geometry, paths } } : after
}

function followText<T extends VsdxElement>(before: VsdxTextContent, after: T, changed: ReadonlySet<string>): T {
  let next = after as T & VsdxTextContent
  const hasText = changed.has('text') && next.text !== before.text
  if (hasText && !changed.has('textRuns') && next.textRuns) {
    const { textRuns, ...rest } = next
    if (!next.text || !textRuns.length) {
      const format = rest.textFormat ?? textRuns[0]?.format
      return { ...rest, ...(format && { textFormat: format }) } as unknown as T
    }
    next = { ...next, textRuns: withWords(textRuns, next.text) }
  }
  if (changed.has('textRuns') && !changed.has('text') && next.textRuns) {
    const format = changed.has('textFormat') ? undefined : next.textRuns[0]?.format
    const text = next.textRuns.map((run) => run.text).join('')
    if (!format) return { ...next, text }
    // Parts that say nothing of their looks go on looking as the text did, not as its first part does now.
    const textRuns = next.textRuns.map((run) => ({ ...run, format: run.format ?? before.textFormat ?? {} }))
    return { ...next, text, textRuns, textFormat: format }
  }
  if (!changed.has('textFormat') || !next.textRuns || changed.has('textRuns')) return next
  const [old, now] = [(before.textFormat ?? {}) as Fields, (next.textFormat ?? {}) as Fields]
  const names = [...new Set([...Object.keys(old), ...Object.keys(now)])].filter((name) => old[name] !== now[name])
  if (!names.length) return next
  const textRuns = next.textRuns.map((run) => {
    const format = merged(
      (run.format ?? {}) as VsdxTextFormat,
      Object.fromEntries(names.map((name) => [name, now[name]])),
    )
    return { ...run, format }
  })
  return { ...next, textRuns }
}
