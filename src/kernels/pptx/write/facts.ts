/*
 * Writes what identifies a slide element and where it stands: its placeholder, its names and other
 * facts, its locks and its box. Both writePlaceholder and writeFacts start from the non-visual
 * child of the node and do nothing when it is missing. Values are compared with what was read
 * before, so an unchanged fact leaves its markup alone. Position works apart from that: a box is
 * brought into group coordinates, compared with tolerance, and written into the transform that
 * transformElement finds or makes.
 */
import { isEqual } from '@/schema'
import type { PptxElement, PptxElementBase, PptxPlaceholder } from '@/presentation/model'
import { elementLockKind } from '@/presentation/model'
import { type Box, type GroupFrame, intoGroup } from '../drawing/box'
import { fieldsWrittenWith, type FieldWrittenWith } from '../element-fields'
import { LOCK_ATTRIBUTES, readPlaceholder } from '../read/facts'
import { placeholderOf } from '../read/placeholders'
import { type EditableElement, newElement } from '../xml/editable'
import { emu } from './markup'
import type { PartWriter } from './part-writer'
import { writeLinks } from './run-style'

/**
 * Needs a name with a colon: p:sp gives p.
 */
const prefixOf = ({ name }: EditableElement) => name.slice(0, name.indexOf(':'))
/**
 * Gives the first child that matches, whatever its prefix, so the patterns below hold for any
 * namespace prefix.
 */
const ending = (node: EditableElement, end: RegExp) => node.children.find(({ name }) => end.test(name))

const nonVisual = (node: EditableElement) => ending(node, /:nv\w*Pr$/)
export const namesElement = (node: EditableElement) => nonVisual(node) && ending(nonVisual(node)!, /:cNvPr$/)

export function writePlaceholder(node: EditableElement, wanted: PptxPlaceholder | undefined): void {
  const present = placeholderOf(node)
  const now = present && readPlaceholder(present.element)
  const names = nonVisual(node)
  // An element without a non-visual child has no place for a placeholder, so it is left alone.
  if (isEqual(now, wanted) || !names) return
  const holder = names.ensure(`${prefixOf(node)}:nvPr`)
  if (!wanted) {
    holder.remove('p:ph')
    return
  }
  const element = holder.child('p:ph') ?? holder.insert(newElement('p:ph'))
  // The standard takes a missing type to mean obj, so obj is not spelled out. Setting the
  // attributes on the present element keeps its other content.
  element
    .set('type', wanted.type === 'obj' ? undefined : wanted.type)
    .set('orient', wanted.orient)
    .set('sz', wanted.size)
    .set('idx', wanted.idx === undefined ? undefined : String(wanted.idx))
    .set('hasCustomPrompt', wanted.hasCustomPrompt ? '1' : undefined)
}

/**
 * A field added to this group needs an entry in WRITERS too, or the record no longer type-checks.
 */
type Fact = FieldWrittenWith<'facts'>
const FACTS = fieldsWrittenWith('facts')

/** How each fact is written into the element that names a shape. */
const WRITERS: Readonly<Record<Fact, (names: EditableElement, wanted: PptxElement, node: EditableElement) => void>> = {
  // The standard requires a name attribute here, so a missing name is written as empty text.
  name: (names, { name = '' }) => void names.set('name', name),
  title: (names, { title }) => void names.set('title', title),
  description: (names, { description }) => void names.set('descr', description),
  decorative: (names, { decorative = false }) => writeDecorative(names, decorative),
  hidden: (names, { hidden }) => void names.set('hidden', hidden ? '1' : undefined),
  locks: (_, wanted, node) => writeLocks(node, wanted),
}

/** Names, texts for screen readers, visibility, links and locks. */
export function writeFacts(node: EditableElement, wanted: PptxElement, found: PptxElementBase, part: PartWriter): void {
  const names = namesElement(node)
  if (!names) return
  // Only facts that differ from what was read are written; links go to writeLinks without a
  // comparison here.
  for (const fact of FACTS) if (!isEqual(wanted[fact], found[fact])) WRITERS[fact](names, wanted, node)
  writeLinks(names, wanted, { click: 'a:hlinkClick', hover: 'a:hlinkHover' }, part)
}

const DECORATIVE_EXTENSION = '{C183D7F6-B498-43B3-948B-1728B52AA6E4}'

function writeDecorative(names: EditableElement, isDecorative: boolean): void {
  const list = ending(names, /:extLst$/)
  // Extensions with other uris are carried over in their order. The old mark is filtered out in
  // either case, so marking twice cannot give two entries.
  const others = (list?.children ?? []).filter(({ attributes }) => attributes.uri !== DECORATIVE_EXTENSION)
  const mark = newElement('adec:decorative', { val: '1' })
  const next = isDecorative ? [...others, newElement('a:ext', { uri: DECORATIVE_EXTENSION }, [mark])] : others
  // Without any entry the whole list goes, so no empty a:extLst is left behind.
  if (next.length > 0) (list ?? names.ensure('a:extLst')).setChildren(next)
  else if (list) names.drop(list)
}

const LOCK_ELEMENTS = {
  shape: 'a:spLocks',
  connector: 'a:cxnSpLocks',
  picture: 'a:picLocks',
  'graphic-frame': 'a:graphicFrameLocks',
} as const

function writeLocks(node: EditableElement, wanted: PptxElement): void {
  // The pattern wants at least one letter between cNv and Pr: it finds p:cNvSpPr but passes over
  // p:cNvPr, which holds the names.
  const holder = nonVisual(node) && ending(nonVisual(node)!, /:cNv\w+Pr$/)
  if (!holder) return
  const present = ending(holder, /Locks$/)
  // A lock set to false counts as no lock, so an object with only false values removes the
  // element.
  const locks = Object.entries(wanted.locks ?? {}).filter(([, isSet]) => isSet)
  if (locks.length === 0 && present) holder.drop(present)
  if (locks.length === 0) return
  // A lock element already there is kept under its own name; the kind of the wanted element
  // matters only for a new one.
  const element = present ?? newElement(LOCK_ELEMENTS[elementLockKind(wanted)])
  // Goes through the whole table and not just the wanted locks, so that a lock since lifted is
  // cleared as well.
  for (const [name, attribute] of Object.entries(LOCK_ATTRIBUTES)) {
    element.set(attribute, wanted.locks?.[name as keyof typeof LOCK_ATTRIBUTES] ? '1' : undefined)
  }
  // The schema puts locks before the other children, such as the connection ends of a connector.
  if (!present) holder.setChildren([element, ...holder.children])
}

export const boxOf = ({ x, y, width, height, rotation = 0, flipH = false, flipV = false }: PptxElementBase): Box => ({
  x,
  y,
  width,
  height,
  rotation,
  flipH,
  flipV,
})

/** Less than the format can tell apart. */
const near = (one: number, other: number) => Math.abs(one - other) < 0.0006

/**
 * Rotations are compared as plain numbers, so 0 and 360 degrees count as different. Flips must
 * match exactly.
 */
export const isSameBox = (one: Box, other: Box): boolean =>
  near(one.x, other.x) &&
  near(one.y, other.y) &&
  near(one.width, other.width) &&
  near(one.height, other.height) &&
  near(one.rotation, other.rotation) &&
  one.flipH === other.flipH &&
  one.flipV === other.flipV

/** A box on the slide in the coordinates of the innermost group. */
export const inGroups = (box: Box, groups: readonly GroupFrame[]): Box =>
  groups.reduce((inside, frame) => intoGroup(inside, frame), box)

export function writeTransform(transform: EditableElement, box: Box): void {
  const offset = transform.child('a:off') ?? newElement('a:off')
  const size = transform.child('a:ext') ?? newElement('a:ext')
  offset.set('x', emu(box.x)).set('y', emu(box.y))
  // The standard allows no negative extent, so a negative width or height becomes 0.
  size.set('cx', emu(Math.max(0, box.width))).set('cy', emu(Math.max(0, box.height)))
  // Rotation is held in 60,000ths of a degree: 45 degrees become 2700000. The attribute is left
  // out when the rounded value is 0.
  const rotation = Math.round(box.rotation * 60_000)
  transform
    .set('rot', rotation === 0 ? undefined : String(rotation))
    .set('flipH', box.flipH ? '1' : undefined)
    .set('flipV', box.flipV ? '1' : undefined)
  // Offset and size must come first, ahead of a group's a:chOff and a:chExt. The filter keeps an
  // a:ext that was already there from appearing twice.
  if (!transform.child('a:off')) {
    transform.setChildren([offset, size, ...transform.children.filter(({ name }) => name !== 'a:ext')])
  }
}

/** The element that holds a shape's place, made when there is none. */
export function transformElement(node: EditableElement): EditableElement {
  // These two hold their transform as a direct child, while the elements handled below keep it
  // inside the shape properties.
  if (node.name.endsWith(':graphicFrame') || node.name.endsWith(':contentPart')) {
    const present = ending(node, /:xfrm$/)
    return present ?? node.insert(newElement(`${prefixOf(node)}:xfrm`))
  }
  return node.ensure(`${prefixOf(node)}:spPr`).ensure('a:xfrm')
}
