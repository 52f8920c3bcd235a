/*
 * Makes the shape tree of a part match a list of elements. The constructor reads the shapes
 * already there. `write` binds wanted elements to them, hands out numbers, and rebuilds the tree
 * only if membership, order or grouping differ; then it writes the elements that aren't kept as
 * they are. At the end the groups around written elements are fitted to their members. The numbers
 * stay on the instance, so `shapeIdOf` has answers only once `write` has named the shapes.
 */
import { isEqual } from '@/schema'
import type { Steps } from '@/kernels/frame'
import { isInheritedProjection, type PptxElement } from '@/presentation/model'
import { type GroupFrame, outOfGroup, readBox, readGroupFrame } from '../drawing/box'
import { shapeNumberOf } from '../edit/deck-edit'
import { ElementReader, type FoundElement, type FoundGroup, transformOf } from '../read/elements'
import { namesOf } from '../read/facts'
import { type EditableElement, fragment, newElement } from '../xml/editable'
import { childNamed, childOf, descendant, type XmlElement } from '../xml/element'
import { type ElementNames, emptyShape, writeElement } from './element'
import { boxOf, inGroups, namesElement } from './facts'
import { emu } from './markup'
import type { PartWriter } from './part-writer'

/** The markup of a shape, and the choice around it where it stands in one. */
export interface ShapeMarkup {
  /**
   * `node` is the shape that gets written to, `holder` is what stands in the list of children.
   * Without a choice both are the same object, which is what `holder !== node` tests.
   */
  readonly node: EditableElement
  readonly holder: EditableElement
}

/** Finds the markup that an element was copied from, ready for this part. */
export type FindModel = (element: PptxElement) => ShapeMarkup | undefined

/**
 * Whatever matches here is taken out by `rebuild` and comes back only if it was placed. The name
 * must end right after the kind, so `p:nvGrpSpPr` is no match and stays.
 */
const SHAPES = /:(?:sp|cxnSp|pic|graphicFrame|grpSp|contentPart|AlternateContent)$/

/** Charts of the newer kinds stand in a choice. Programs that don't know them show their picture, if they have one. */
function forNewerPrograms(node: EditableElement, pictureId: string | undefined): EditableElement {
  // `Requires` names a prefix, so the prefix has to be declared on the choice itself.
  const names = 'xmlns:cx1="http://schemas.microsoft.com/office/drawing/2015/9/8/chartex"'
  const choice = fragment(
    `<mc:AlternateContent><mc:Choice ${names} Requires="cx1"/><mc:Fallback/></mc:AlternateContent>`,
  )
  choice.child('mc:Choice')!.setChildren([node])
  if (pictureId !== undefined) {
    // The number and the transform are blanks: `newShape` sets the number, and `renewFallback`
    // copies the place once the chart has been written.
    const picture = fragment(
      '<p:pic><p:nvPicPr><p:cNvPr id="0" name=""/><p:cNvPicPr/><p:nvPr/></p:nvPicPr><p:blipFill>' +
        `<a:blip r:embed="${pictureId}"/><a:stretch><a:fillRect/></a:stretch></p:blipFill>` +
        '<p:spPr><a:xfrm/><a:prstGeom prst="rect"><a:avLst/></a:prstGeom></p:spPr></p:pic>',
    )
    choice.child('mc:Fallback')!.setChildren([picture])
  }
  return choice
}

/** Makes the shapes of a slide, layout or master those of a list of elements. */
export class TreeWriter implements ElementNames {
  private readonly found: readonly FoundElement[]
  private readonly byId: ReadonlyMap<string, FoundElement>
  /**
   * Holds the ids of elements and also those of editor groups, each with its number in the file.
   */
  private readonly shapeIds = new Map<string, string>()
  private readonly taken = new Set<string>()

  constructor(
    private readonly tree: EditableElement,
    private readonly prefix: string,
    private readonly part: PartWriter,
    private readonly findModel: FindModel,
    /** The part whose shapes these are: this one, or that of which it is a copy. */
    private readonly origin: string | undefined,
  ) {
    // Read before anything changes: `found` keeps the old order and groups, against which `write`
    // compares by index.
    this.found = new ElementReader(part.scope, prefix).readAll(tree).found
    this.byId = new Map(this.found.map((one) => [one.element.id, one]))
  }

  shapeIdOf(elementId: string): string | undefined {
    return this.shapeIds.get(elementId)
  }

  /** `isKept` tells which elements need no look: they are as they were read. */
  *write(elements: readonly PptxElement[], isKept: (element: PptxElement) => boolean): Steps<void> {
    const wanted = elements.filter((element) => !isInheritedProjection(element))
    const bound = this.bind(wanted)
    // Must run before `rebuild`, where `newShape` reads these numbers and `newGroup` avoids the
    // taken ones. It also lets `writeElement` ask for the number of an element further down the
    // list.
    this.nameShapes(wanted, bound)
    // Count, order and groups must all agree. With A, B, C found and A, C, B wanted, index 1
    // compares C with B and the tree is rebuilt; a deletion already fails on the count.
    const isSameTree =
      wanted.length === this.found.length &&
      wanted.every(
        (element, index) =>
          bound.get(element) === this.found[index] &&
          isEqual(
            element.groupPath ?? [],
            this.found[index]!.groups.map(({ id }) => id),
          ),
      )
    const places = isSameTree ? undefined : this.rebuild(wanted, bound)
    const changed: PptxElement[] = []
    // From here on the tree may have its new order while its shapes aren't written yet, so the
    // steps have to be run to the end.
    yield
    for (const element of wanted) {
      const one = bound.get(element)
      const shape = places?.get(element) ?? (one as ShapeMarkup | undefined)
      // Only an element for which `newShape` found no markup gets here without a shape; a
      // diagnostic was recorded for it.
      if (!shape) continue
      const { node, holder } = shape
      const groups = places?.get(element)?.groups ?? one!.groups
      // Groups are compared by identity. One made by `newGroup` is never the one that was read, so
      // its members are written even if they count as kept.
      const isInPlace = one !== undefined && groups.every((group, index) => group === one.groups[index])
      if (isInPlace && isKept(element)) continue
      writeElement(node, element, groups, this.prefix, this, this.part)
      // Comes after `writeElement`, because it copies the transform written there.
      if (holder !== node) this.renewFallback(holder, node)
      changed.push(element)
      // Only written shapes count: 40 of them pause after the 16th and the 32nd.
      if (changed.length % 16 === 0) yield
    }
    const groups = new Set(
      changed.flatMap((element) => places?.get(element)?.groups ?? bound.get(element)?.groups ?? []),
    )
    // Paths run from the outermost group inwards, so a group enters the set after those around it.
    // Paths G1, G2 and G1, G3 give G1, G2, G3; backwards, G3 and G2 are fitted before G1, whose
    // size depends on theirs.
    for (const group of [...groups].toReversed()) fitGroup(group)
  }

  /**
   * Binds in two passes, by element id and then by number in the file. A found shape goes to one
   * element at most, the first that fits; elements left without one get new markup in `rebuild`.
   */
  private bind(wanted: readonly PptxElement[]): ReadonlyMap<PptxElement, FoundElement> {
    const bound = new Map<PptxElement, FoundElement>()
    const used = new Set<FoundElement>()
    const take = (element: PptxElement, one: FoundElement | undefined) => {
      if (!one || used.has(one) || bound.has(element) || !fits(element, one.element)) return
      // Shapes that came from elsewhere may have the number of one that was here.
      if (element.sourceElementId !== undefined && element.sourcePath !== this.origin) return
      bound.set(element, one)
      used.add(one)
    }
    for (const element of wanted) take(element, this.byId.get(element.id))
    // Slides that are copies know their shapes by the numbers of the original.
    const byNumber = new Map(this.found.map((one) => [one.element.sourceElementId, one]))
    // Elements whose id was read here had their turn in the first pass. If several shapes share a
    // number, the map holds the last of them.
    for (const element of wanted) {
      if (element.sourceElementId === undefined || this.byId.has(element.id)) continue
      const one = byNumber.get(element.sourceElementId)
      // A shape whose own id is also in the list isn't given away, even if that element could not
      // be bound to it.
      if (one && !wanted.some(({ id }) => id === one.element.id)) take(element, one)
    }
    return bound
  }

  /** Gives every element and group the number by which the file knows it. */
  private nameShapes(wanted: readonly PptxElement[], bound: ReadonlyMap<PptxElement, FoundElement>): void {
    const present = new Set(wanted.map((element) => bound.get(element)))
    this.taken.add(namesOf(this.tree)?.attributes.id ?? '1')
    for (const one of this.found) {
      // The numbers of shapes that go away aren't reserved, so new shapes may have them.
      if (!present.has(one)) continue
      this.taken.add(namesOf(one.node)?.attributes.id ?? '0')
      for (const { id } of one.groups) this.taken.add(id)
    }
    for (const element of wanted) {
      const one = bound.get(element)
      const group = element.tags?.editorGroupId
      if (one) this.shapeIds.set(element.id, namesOf(one.node)?.attributes.id ?? '0')
      if (group !== undefined && element.groupPath?.[0] !== undefined) this.shapeIds.set(group, element.groupPath[0])
    }
    // By now every number that stays is taken. A new shape tries what `shapeNumberOf` makes of its
    // id, then the number it had at its source; a missing one becomes NaN and fails the range test
    // in `freeId`.
    for (const element of wanted) {
      if (bound.has(element)) continue
      this.shapeIds.set(element.id, this.freeId(shapeNumberOf(element.id), Number(element.sourceElementId)))
    }
  }

  private freeId(...preferred: readonly number[]): string {
    const free = preferred.find((one) => one > 1 && one < 2 ** 31 && !this.taken.has(String(one)))
    // With 1, 2 and 5 taken, a preferred 9 is used as it is, while a preferred 5 leads to 6.
    // Numbers from 1e9 up don't count for the maximum, so the result may still be taken and the
    // loop below has to step on.
    let number = free ?? Math.max(1, ...Array.from(this.taken, Number).filter((one) => one < 1e9)) + 1
    while (this.taken.has(String(number))) number++
    this.taken.add(String(number))
    return String(number)
  }

  /** Puts the shapes into their order and groups. */
  private rebuild(wanted: readonly PptxElement[], bound: ReadonlyMap<PptxElement, FoundElement>) {
    const places = new Map<PptxElement, ShapeMarkup & { readonly groups: readonly FoundGroup[] }>()
    const oldGroups = new Map(this.found.flatMap(({ groups }) => groups.map((group) => [group.id, group] as const)))
    const usedGroups = new Set<string>()
    // A group that is open on the way down. The first level is the tree itself and has neither
    // group nor key.
    interface Level {
      readonly node: EditableElement
      readonly children: EditableElement[]
      readonly group?: FoundGroup
      readonly key?: string
    }
    const levels: Level[] = [{ node: this.tree, children: [] }]
    // `levels` is the open path only, while `all` also remembers closed groups: children are
    // gathered during the walk and set at the end.
    const all = [levels[0]!]
    for (const [index, element] of wanted.entries()) {
      const path = element.groupPath ?? []
      let depth = 0
      // Finds how much of the open path is shared. With A, B open and A, C wanted, depth stops at
      // 1, B is closed and C is opened inside A.
      while (depth < path.length && levels[depth + 1]?.key === path[depth]) depth++
      levels.length = depth + 1
      for (; depth < path.length; depth++) {
        const key = path[depth]!
        // If a path comes back after other elements closed it, its group is already used and a new
        // one is made, since one node can't stand in two places.
        const old = usedGroups.has(key) ? undefined : oldGroups.get(key)
        usedGroups.add(key)
        const members = wanted.slice(index).filter((one) => one.groupPath?.[depth] === key)
        const group =
          old ??
          this.newGroup(
            key,
            members,
            levels.flatMap((level) => level.group?.frame ?? []),
          )
        const level = { node: group.node as EditableElement, children: [], group, key }
        levels.at(-1)!.children.push(level.node)
        levels.push(level)
        all.push(level)
      }
      const one = bound.get(element)
      const shape = (one as ShapeMarkup | undefined) ?? this.newShape(element)
      if (!shape) continue
      const { node, holder } = shape
      // The holder goes into the tree, so that a choice stays whole around its shape.
      levels.at(-1)!.children.push(holder)
      places.set(element, { node, holder, groups: levels.flatMap(({ group }) => group ?? []) })
    }
    for (const { node, children } of all) {
      // Shapes and groups that weren't reached are in neither list and so disappear. The
      // properties stay in front and the extension list goes last, as the schema orders them.
      const others = node.children.filter(({ name }) => !SHAPES.test(name))
      const extensions = others.filter(({ name }) => name.endsWith(':extLst'))
      node.setChildren([...others.filter((one) => !extensions.includes(one)), ...children, ...extensions])
    }
    return places
  }

  private newShape(element: PptxElement): ShapeMarkup | undefined {
    const empty = () => {
      const node = emptyShape(element)
      if (!node || !descendant(node, 'cx:chart')) return node && { node, holder: node }
      const src = element.type === 'chart' ? element.posterSrc : undefined
      // Only a picture held in the element as a data URL is stored; with any other source the
      // fallback stays empty.
      const pictureId = src?.startsWith('data:') ? this.part.relateMedia({ src }) : undefined
      return { node, holder: forNewerPrograms(node, pictureId) }
    }
    const shape = this.findModel(element) ?? empty()
    if (!shape) {
      this.part.save.diagnostics.push({
        code: 'unsupportedContent',
        message: `"${element.name ?? element.id}" could not be saved: its content is no longer at hand.`,
      })
      return undefined
    }
    const { node, holder } = shape
    // `rebuild` asks only for unbound elements, and `nameShapes` gave each of those a number.
    // Copied markup still carries the number of its source until this is set.
    const id = this.shapeIds.get(element.id)!
    namesElement(node)?.set('id', id)
    if (holder !== node) for (const one of holder.child('mc:Fallback')?.children ?? []) namesElement(one)?.set('id', id)
    return shape
  }

  /** A group around its members, in whose coordinates they stand as they do in those of the group around it. */
  private newGroup(key: string, members: readonly PptxElement[], around: readonly GroupFrame[]): FoundGroup {
    const id = this.taken.has(key) ? this.freeId() : key
    this.taken.add(id)
    const boxes = members.map((one) => inGroups(boxOf(one), around))
    // The element that opened the group is among the members, so the minimum is finite. Boxes at x
    // 10 and 50 with widths 30 and 20 give x 10 and width 70 - 10 = 60.
    const x = Math.min(...boxes.map((one) => one.x))
    const y = Math.min(...boxes.map((one) => one.y))
    const width = Math.max(...boxes.map((one) => one.x + one.width)) - x
    const height = Math.max(...boxes.map((one) => one.y + one.height)) - y
    const box = { x, y, width, height, rotation: 0, flipH: false, flipV: false }
    // The same place and size serve for the outside and the inside of the group, so it neither
    // moves nor scales its members.
    const place = `x="${emu(x)}" y="${emu(y)}"`
    const size = `cx="${emu(width)}" cy="${emu(height)}"`
    const node = fragment(
      `<p:grpSp><p:nvGrpSpPr><p:cNvPr id="${id}" name="Group ${id}"/><p:cNvGrpSpPr/><p:nvPr/></p:nvGrpSpPr><p:grpSpPr><a:xfrm>` +
        `<a:off ${place}/><a:ext ${size}/><a:chOff ${place}/><a:chExt ${size}/></a:xfrm></p:grpSpPr></p:grpSp>`,
    )
    return { id, node, frame: { box, inner: box } }
  }

  /** What older programs show in the place of an element must not tell what was there before. */
  private renewFallback(holder: EditableElement, node: EditableElement): void {
    const fallback = holder.child('mc:Fallback')
    if (!fallback) return
    // Shapes and pictures have their transform within `spPr`, graphic frames have it directly
    // below the node.
    const transform = childOf(childNamed(node, 'spPr'), 'a:xfrm') ?? childNamed(node, 'xfrm')
    for (const one of fallback.children) {
      const place = childOf(childNamed(one, 'spPr'), 'a:xfrm') as EditableElement | undefined
      if (place && transform) {
        // Only attributes and children are taken over, because the element of a graphic frame has
        // another name than `a:xfrm`. The copy keeps nodes from standing in two places.
        const copied = (transform as EditableElement).copy()
        for (const name of ['rot', 'flipH', 'flipV']) place.set(name, copied.attributes[name])
        place.setChildren(copied.children)
      }
    }
  }
}

/** Whether markup of one kind can say what the element says. */
function fits(element: PptxElement, found: PptxElement): boolean {
  // New shapes may have the number of one that was deleted.
  if (element.sourceElementId !== found.sourceElementId) return false
  // Text boxes and shapes share one kind of markup, so an element may turn from one into the other
  // and keep its node.
  const isShape = (type: string) => type === 'text' || type === 'shape'
  return element.type === found.type || (isShape(element.type) && isShape(found.type))
}

/** The frame of a group follows its members; where they are shown doesn't change. */
function fitGroup({ node, frame }: FoundGroup): void {
  const { box, inner } = frame
  // A turn goes around the centre of the box, so a new box would move the members of a turned
  // group.
  if (box.rotation || box.flipH || box.flipV) return
  const members = node.children.flatMap((child): XmlElement[] => {
    const local = child.name.slice(child.name.indexOf(':') + 1)
    const transform = local === 'grpSp' ? childOf(childNamed(child, 'grpSpPr'), 'a:xfrm') : transformOf(child, local)
    return transform ? [transform] : []
  })
  const boxes = members.flatMap((one) => readBox(one) ?? [])
  // Without any box the minimum would be infinite.
  if (boxes.length === 0) return
  const x = Math.min(...boxes.map((one) => one.x))
  const y = Math.min(...boxes.map((one) => one.y))
  const width = Math.max(...boxes.map((one) => one.x + one.width)) - x
  const height = Math.max(...boxes.map((one) => one.y + one.height)) - y
  // Differences below 1 leave the group as it is: an inner width of 200 stays for members spanning
  // 200.4, but not for 205.
  const isSame = [x - inner.x, y - inner.y, width - inner.width, height - inner.height].every(
    (one) => Math.abs(one) < 1,
  )
  if (isSame) return
  const bounds = { x, y, width, height, rotation: 0, flipH: false, flipV: false }
  // The bounds are in the group's inner coordinates, while offset and extent are in those around
  // it. Converting with the old frame keeps the scale, and so the members where they are shown.
  const outside = outOfGroup(bounds, frame)
  const transform = (childNamed(node, 'grpSpPr') as EditableElement | undefined)?.ensure('a:xfrm')
  // `ensure` may just have made an empty transform; one that can't be read as a frame isn't filled
  // in.
  if (!transform || !readGroupFrame(transform)) return
  const point = (name: string, px: number, py: number) => newElement(name, { x: emu(px), y: emu(py) })
  const size = (name: string, w: number, h: number) => newElement(name, { cx: emu(w), cy: emu(h) })
  transform.setChildren([
    point('a:off', outside.x, outside.y),
    size('a:ext', outside.width, outside.height),
    point('a:chOff', x, y),
    size('a:chExt', width, height),
  ])
}
