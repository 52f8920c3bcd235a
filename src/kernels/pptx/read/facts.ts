/*
 * Reads what a shape says about itself apart from its look: names, flags, links, locks and its
 * placeholder. The lookups build on one another, from the non-visual element to its names or to
 * the kind's properties and then the locks. They return undefined when a step is missing, so a
 * shape with little markup yields few facts instead of an error.
 */
import type { PptxElementBase, PptxLockName, PptxPlaceholder } from '@/presentation/model'
import { readLinks } from '../text/run-style'
import { childNamed, defined, extensionOf, isOn, numberOf, type XmlElement } from '../xml/element'
import type { Scope } from './scope'

/**
 * Only `noGrp`, `noSelect` and `noRot` have a different name in the model; the others map to
 * themselves.
 */
const LOCK_NAMES: Readonly<Record<string, PptxLockName>> = {
  noGrp: 'noGrouping',
  noSelect: 'noSelection',
  noRot: 'noRotation',
  noChangeAspect: 'noChangeAspect',
  noMove: 'noMove',
  noResize: 'noResize',
  noEditPoints: 'noEditPoints',
  noAdjustHandles: 'noAdjustHandles',
  noChangeArrowheads: 'noChangeArrowheads',
  noChangeShapeType: 'noChangeShapeType',
  noTextEdit: 'noTextEdit',
  noCrop: 'noCrop',
  noDrilldown: 'noDrilldown',
}

/**
 * The table turned round, from model name to attribute. It needs each model name to occur once
 * above, or one attribute would be lost.
 */
export const LOCK_ATTRIBUTES = Object.fromEntries(
  Object.entries(LOCK_NAMES).map(([attribute, name]) => [name, attribute]),
) as Readonly<Record<PptxLockName, string>>

/** The element that holds a shape's names, flags and kind: `p:nvSpPr`, `p:nvPicPr` and so on. */
export const nonVisualOf = (node: XmlElement): XmlElement | undefined =>
  node.children.find(({ name }) => /:nv\w*Pr$/.test(name))

export const namesOf = (node: XmlElement): XmlElement | undefined => childNamed(nonVisualOf(node), 'cNvPr')

/** The element that holds what is particular to a kind of shape, its locks among it. */
export const kindPropertiesOf = (node: XmlElement): XmlElement | undefined =>
  nonVisualOf(node)?.children.find(({ name }) => /:cNv\w+Pr$/.test(name))

/**
 * Matched by its ending, because the element's name varies with the kind of shape, as in
 * `a:spLocks` and `a:picLocks`.
 */
export const locksElementOf = (node: XmlElement): XmlElement | undefined =>
  kindPropertiesOf(node)?.children.find(({ name }) => name.endsWith('Locks'))

function readLocks(node: XmlElement): PptxElementBase['locks'] {
  const locks: Partial<Record<PptxLockName, boolean>> = {}
  for (const [attribute, value] of Object.entries(locksElementOf(node)?.attributes ?? {})) {
    const name = LOCK_NAMES[attribute]
    // Unknown attributes and locks that are switched off are both left out, so a lock in the
    // result is always true.
    if (name && isOn(value)) locks[name] = true
  }
  return Object.keys(locks).length > 0 ? locks : undefined
}

/** What every shape says about itself, whatever it is. */
export function readFacts(node: XmlElement, scope: Scope): Partial<PptxElementBase> {
  const names = namesOf(node)
  const { id, name, title, descr, hidden } = names?.attributes ?? {}
  const click = childNamed(names, 'hlinkClick')
  const hover = childNamed(names, 'hlinkHover')
  // Empty texts and flags that are off become undefined. `sourceElementId` keeps the number from
  // the markup, even where the element's own id had to change because of a duplicate.
  return defined({
    sourceElementId: id,
    sourcePath: scope.part.path,
    sourceShapeOwner: node.name.slice(node.name.indexOf(':') + 1),
    creationId: extensionOf(names, 'a16:creationId')?.attributes.id,
    diagramShapeId: node.attributes.modelId,
    name: name || undefined,
    title: title || undefined,
    description: descr || undefined,
    decorative: isOn(extensionOf(names, 'adec:decorative')?.attributes.val) || undefined,
    hidden: hidden && isOn(hidden) ? true : undefined,
    locks: readLocks(node),
    userDrawn: isOn(childNamed(nonVisualOf(node), 'nvPr')?.attributes.userDrawn) || undefined,
    ...readLinks(click, hover, scope.part),
  })
}

export function readPlaceholder(element: XmlElement): PptxPlaceholder {
  // The default 'obj' is the one that `placeholderOf` uses too; both must agree for a placeholder
  // to be matched and reported alike.
  const { type = 'obj', idx, orient, sz, hasCustomPrompt } = element.attributes
  // 'horz' and 'full' are the defaults of the format, so they are left out like a missing
  // attribute.
  return defined({
    type,
    idx: numberOf(idx),
    orient: orient && orient !== 'horz' ? orient : undefined,
    size: sz && sz !== 'full' ? sz : undefined,
    hasCustomPrompt: hasCustomPrompt && isOn(hasCustomPrompt) ? true : undefined,
  })
}
