/*
 * Walks a shape tree and collects an element for each shape that a reader understands, together
 * with its markup and the groups around it. `readAll` hands each child to `read`, which unwraps
 * alternate content and sends groups back through `readAll` with a longer chain. `readElement`
 * settles id, place and common facts first, then passes them in a context to the reader for that
 * kind. One reader keeps `found` and `ids` over all its calls, so ids are unique within one
 * instance and its prefix.
 */
import type { PptxElement, PptxElementBase } from '@/presentation/model'
import { type Box, type GroupFrame, outOfGroup, readBox, readGroupFrame } from '../drawing/box'
import type { ReadFill } from '../drawing/fill'
import { childNamed, childOf, chosenBranch, isOn, type XmlElement } from '../xml/element'
import type { ElementContext } from './element-context'
import { readFacts, readPlaceholder, namesOf } from './facts'
import { readGraphicFrame } from './graphic-frame'
import { readShapeFill } from './look'
import { pictureInstead, readPictureElement } from './picture'
import { inheritedShapes, placeholderOf } from './placeholders'
import type { Scope } from './scope'
import { readConnector, readShape } from './shape'

/** An element with the markup that it was read from. */
export interface FoundElement {
  /**
   * `element` is the result for the model; `node` is the markup as it stood inside `holder`.
   */
  readonly element: PptxElement
  readonly node: XmlElement
  /** The child of its group or tree that it stands in: itself, or the choice around it. */
  readonly holder: XmlElement
  /** The groups around it, outermost first. */
  readonly groups: readonly FoundGroup[]
}

/**
 * `id` is the raw number from the markup, without the reader's prefix. `fill` and `isHidden`
 * already take account of the groups further out.
 */
export interface FoundGroup {
  readonly id: string
  readonly node: XmlElement
  readonly frame: GroupFrame
  readonly fill?: ReadFill
  readonly isHidden?: boolean
}

/**
 * Past this count `readElement` returns at once, so further shapes are left out without an error.
 * A nested reader from `readTree` counts anew.
 */
const MOST_ELEMENTS = 50_000
/**
 * A group inside 64 others is dropped with all that it holds, which bounds the recursion between
 * `readGroup` and `readAll`.
 */
const DEEPEST_GROUP = 64

/** Reads the shapes of a tree, back to front. `prefix` begins all ids. */
export class ElementReader {
  /**
   * In the order of the walk, which is document order; that is what makes it back to front.
   */
  readonly found: FoundElement[] = []
  private readonly ids = new Set<string>()

  constructor(
    private readonly scope: Scope,
    private readonly prefix: string,
    private readonly isTemplate = false,
  ) {}

  /**
   * An arrow function, because it is passed on in the context and must keep its `this`.
   */
  readonly idOf = (shapeId: string): string => `${this.prefix}.${shapeId}`

  readAll(parent: XmlElement | undefined, groups: readonly FoundGroup[] = []): this {
    // Each child starts as its own holder; only alternate content passes a different one down.
    for (const child of parent?.children ?? []) this.read(child, groups, child)
    return this
  }

  private read(node: XmlElement, groups: readonly FoundGroup[], holder: XmlElement, fallback?: XmlElement): void {
    // The namespace prefix is cut off, so 'p:sp' and 'dsp:sp' both become 'sp'. Names outside the
    // switch, such as the group's own properties, are skipped.
    const local = node.name.slice(node.name.indexOf(':') + 1)
    switch (local) {
      case 'AlternateContent': {
        const branch = chosenBranch(node)
        const other = childOf(node, 'mc:Fallback')
        // The outer `holder` goes on unchanged, so a shape in nested choices still points at the
        // direct child of its group or tree. The fallback is that of the innermost choice.
        for (const child of branch?.children ?? []) this.read(child, groups, holder, other)
        return
      }
      case 'grpSp':
        return this.readGroup(node, groups)
      case 'sp':
      case 'cxnSp':
      case 'pic':
      case 'graphicFrame':
      case 'contentPart':
        return this.readElement(node, local, groups, holder, fallback)
    }
  }

  private readGroup(node: XmlElement, groups: readonly FoundGroup[]): void {
    if (groups.length >= DEEPEST_GROUP) return
    const properties = childNamed(node, 'grpSpPr')
    const frame = readGroupFrame(childOf(properties, 'a:xfrm'))
    const names = namesOf(node)?.attributes
    const nothing = { x: 0, y: 0, width: 0, height: 0, rotation: 0, flipH: false, flipV: false }
    const around = groups.at(-1)
    // The outer group's fill comes through only where this group has `a:grpFill` or no properties
    // at all. Properties without a fill end the chain, so shapes inside get no group fill.
    const fill = properties ? readShapeFill([properties], undefined, this.scope, around?.fill) : around?.fill
    // Fill and hidden state are already summed up in the new last entry, which is why
    // `readElement` asks only `groups.at(-1)` for them.
    this.readAll(node, [
      ...groups,
      {
        id: names?.id ?? '0',
        node,
        // Without a place of its own a group changes nothing.
        frame: frame ?? { box: nothing, inner: nothing },
        ...(fill && { fill }),
        ...((isOn(names?.hidden) || around?.isHidden) && { isHidden: true }),
      },
    ])
  }

  private readElement(
    node: XmlElement,
    kind: string,
    groups: readonly FoundGroup[],
    holder: XmlElement,
    fallback?: XmlElement,
  ): void {
    if (this.found.length >= MOST_ELEMENTS) return
    const { scope } = this
    const placeholder = placeholderOf(node)
    const inherited = placeholder ? inheritedShapes(scope.inheritance, placeholder) : []
    const own = readBox(transformOf(node, kind))
    // A place of its own wins; else the nearest inherited shape that has one. Those are read as
    // 'sp' whatever the kind of this node, since they keep their place in `spPr`.
    const found = own ?? inherited.map((one) => readBox(transformOf(one, 'sp'))).find((one) => one !== undefined)
    const box = placed(found, groups)
    // `freeId` claims the id here, so it must run once per shape. Zero rotation and flips that are
    // off leave no member. `sourceTransform` marks a placeholder without its own transform, except
    // in a template. `groupPath` holds raw group ids, while `editorGroupId` is the prefixed id of
    // the outermost group.
    const base: PptxElementBase = {
      id: this.freeId(namesOf(node)?.attributes.id ?? '0'),
      x: box.x,
      y: box.y,
      width: box.width,
      height: box.height,
      ...(box.rotation && { rotation: box.rotation }),
      ...(box.flipH && { flipH: true }),
      ...(box.flipV && { flipV: true }),
      ...readFacts(node, scope),
      ...(groups.at(-1)?.isHidden && { inheritedHidden: true }),
      ...(placeholder && { placeholder: readPlaceholder(placeholder.element) }),
      ...(placeholder && !own && !this.isTemplate && { sourceTransform: { inherited: true } }),
      ...(groups.length > 0 && {
        tags: { editorGroupId: this.idOf(groups[0]!.id) },
        groupPath: groups.map(({ id }) => id),
      }),
    }
    const groupFill = groups.at(-1)?.fill
    const context: ElementContext = {
      scope,
      base,
      inherited,
      idOf: this.idOf,
      // The new reader has its own `ids`, so the caller's prefix must differ from those in use or
      // ids could clash.
      readTree: (tree, inner, prefix) => new ElementReader(inner, prefix).readAll(tree).found.map((one) => one.element),
      ...(groupFill && { groupFill }),
      ...(fallback && { fallback }),
    }
    const element = readKind(node, kind, context)
    // A kind whose reader gives undefined leaves no entry, though its id stays taken.
    if (element) this.found.push({ element, node, holder, groups })
  }

  /** Files with two shapes of one number exist; the later one gets a number that nobody has. */
  private freeId(shapeId: string): string {
    let id = this.idOf(shapeId)
    // With prefix 's', a second shape 5 becomes 's.1000000001'; if that is taken too,
    // 's.1000000002' is tried.
    for (let number = 1; this.ids.has(id); number++) id = this.idOf(String(1_000_000_000 + number))
    this.ids.add(id)
    return id
  }
}

function readKind(node: XmlElement, kind: string, context: ElementContext): PptxElement | undefined {
  switch (kind) {
    case 'sp':
      return readShape(node, context)
    case 'cxnSp':
      return readConnector(node, context)
    case 'pic':
      return readPictureElement(node, context)
    case 'graphicFrame':
      return readGraphicFrame(node, context)
    default:
      // Only 'contentPart' gets here, as `read` lets no other kind through.
      return readContentPart(node, context)
  }
}

/** Where a kind of element keeps its place. */
export function transformOf(node: XmlElement, kind: string): XmlElement | undefined {
  if (kind === 'graphicFrame' || kind === 'contentPart') return childNamed(node, 'xfrm')
  return childOf(childNamed(node, 'spPr'), 'a:xfrm')
}

const NOWHERE: Box = { x: 0, y: 0, width: 0, height: 0, rotation: 0, flipH: false, flipV: false }

/**
 * Runs from the innermost group outwards, because each frame maps into the coordinates of the
 * group around it; the other order would mix up scales.
 */
function placed(box: Box | undefined, groups: readonly FoundGroup[]): Box {
  let at = box ?? NOWHERE
  for (let index = groups.length - 1; index >= 0; index--) {
    const { frame } = groups[index]!
    if (frame.inner.width || frame.inner.height || frame.box.width || frame.box.height) at = outOfGroup(at, frame)
  }
  return at
}

/** Ink and its like, with the picture that older programs show for it. */
function readContentPart(node: XmlElement, { scope, base, fallback }: ElementContext): PptxElement {
  // An unknown relationship only leaves out its members; the element itself is still returned, at
  // its place.
  const relId = node.attributes['r:id']
  const relationship = scope.part.relationships.get(relId ?? '')
  const icon = pictureInstead(fallback)
  const iconPath = scope.part.relationships.get(icon ?? '')?.partPath
  const contentType = relationship?.partPath && scope.deck.file.contentType(relationship.partPath)
  return {
    ...base,
    type: 'contentPart',
    ...(relId && { relId }),
    ...(relationship && { relType: relationship.type }),
    ...(relationship?.partPath && { contentPath: relationship.partPath }),
    ...(contentType && { contentType }),
    ...(icon && { iconRelId: icon }),
    ...(iconPath && { iconPath }),
  }
}
