/*
 * Changes the elements of a chart part in place, so that whatever an edit doesn't touch stays as
 * it was. Setters go through `ensureChild`, which finds a child or makes it where the format's
 * order wants it, and `createElement`, which takes namespace and prefix from a neighbour. Titles
 * keep the look of their text where they have some, and caches are refilled without losing their
 * formula.
 */
import { childOf, childrenOf, isNamed } from './chart-xml'

/** The children of an element in the order that the format demands. */
const ORDER: Readonly<Record<string, string>> = {
  chartSpace:
    'date1904 lang roundedCorners AlternateContent style clrMapOvr pivotSource protection chart spPr txPr externalData printSettings userShapes',
  chart: 'title autoTitleDeleted pivotFmts view3D floor sideWall backWall plotArea legend plotVisOnly dispBlanksAs',
  legend: 'legendPos legendEntry layout overlay spPr txPr',
  scaling: 'logBase orientation max min',
  title: 'tx layout overlay spPr txPr',
  dLbls:
    'dLbl delete numFmt spPr txPr dLblPos showLegendKey showVal showCatName showSerName showPercent showBubbleSize separator showLeaderLines leaderLines',
  axis: 'axId scaling delete axPos majorGridlines minorGridlines title numFmt majorTickMark minorTickMark tickLblPos spPr txPr crossAx crosses crossesAt auto lblAlgn lblOffset baseTimeUnit crossBetween majorUnit majorTimeUnit minorUnit minorTimeUnit dispUnits',
  plot: 'barDir grouping ofPieType wireframe radarStyle scatterStyle varyColors ser dLbls',
}

/**
 * All axes share one order and all plots another: "valAx" is looked up as "axis", "barChart" as
 * "plot". The element "chart" has a small c and so keeps its own entry.
 */
function orderOf({ localName }: Element): readonly string[] {
  const key = localName.endsWith('Ax') ? 'axis' : localName.endsWith('Chart') ? 'plot' : localName
  return (ORDER[key] ?? '').split(' ')
}

/** An element like its neighbours: "title" in the charts' namespace, "a:p" in that of drawings. */
export function createElement(owner: Element, name: string): Element {
  // An owner that is itself in the drawings' namespace keeps it, as the replacement only touches
  // an address that ends in "/chart".
  const isMain = name.startsWith('a:')
  const localName = isMain ? name.slice(2) : name
  const namespace = isMain ? owner.namespaceURI!.replace(/\/chart$/, '/main') : owner.namespaceURI!
  const prefix = isMain ? (owner.lookupPrefix(namespace) ?? 'a') : owner.prefix
  return owner.ownerDocument.createElementNS(namespace, prefix ? `${prefix}:${localName}` : localName)
}

/** The child of that name; a missing one is made at its place. */
export function ensureChild(parent: Element, name: string): Element {
  const existing = childOf(parent, name)
  if (existing) return existing
  const order = orderOf(parent)
  // Only what belongs before the new child counts. For "overlay" in a title that holds `layout`
  // and `spPr`, that is `tx` and `layout`, so it lands between the two. A name that the order
  // doesn't list has nothing before it and becomes the first child.
  const earlier = new Set(order.slice(0, Math.max(0, order.indexOf(name))))
  const previous = childrenOf(parent).findLast(({ localName }) => earlier.has(localName))
  const child = createElement(parent, name)
  parent.insertBefore(child, previous ? previous.nextSibling : parent.firstChild)
  return child
}

export function removeChildren(parent: Element, name?: string): void {
  // `childNodes` is live and shrinks with each removal, so the loop runs over a copy; without it
  // every second node would be skipped.
  for (const child of name ? childrenOf(parent, name) : Array.from(parent.childNodes)) parent.removeChild(child)
}

export function setValue(parent: Element, name: string, value: string | number | boolean | undefined): void {
  if (value === undefined) return
  const text = typeof value === 'boolean' ? (value ? '1' : '0') : String(value)
  ensureChild(parent, name).setAttribute('val', text)
}

/** The first run takes the whole text and keeps its look. */
export function setTitle(owner: Element, text: string): void {
  const title = ensureChild(owner, 'title')
  const rich = childOf(childOf(title, 'tx'), 'rich')
  const paragraphs = childrenOf(rich, 'a:p')
  const paragraph = paragraphs.find((one) => childOf(one, 'a:r'))
  if (rich && paragraph) {
    for (const other of paragraphs) if (other !== paragraph) rich.removeChild(other)
    // Other children of the paragraph, such as its properties, aren't picked here and therefore
    // stay.
    const [run, ...others] = childrenOf(paragraph).filter(
      (one) => isNamed(one, 'a:r') || isNamed(one, 'a:fld') || isNamed(one, 'a:br'),
    )
    for (const other of others) paragraph.removeChild(other)
    const content = childOf(run, 'a:t') ?? run!.appendChild(createElement(run!, 'a:t'))
    content.textContent = text
    return
  }
  // Without a paragraph that has a run, as when the title is new or comes from a cell, there is no
  // look to keep. The title is emptied, its layout included, and built anew.
  removeChildren(title)
  const body = ensureChild(ensureChild(title, 'tx'), 'rich')
  for (const name of ['a:bodyPr', 'a:lstStyle']) body.appendChild(createElement(body, name))
  const run = body.appendChild(createElement(body, 'a:p')).appendChild(createElement(body, 'a:r'))
  run.appendChild(createElement(body, 'a:t')).textContent = text
}

const CACHES = ['strCache', 'numCache', 'multiLvlStrCache', 'strLit', 'numLit']

/** Replaces the values that a part keeps of its cells. `null` leaves a blank. */
export function replaceCache(
  owner: Element | undefined,
  entries: readonly (string | number | null | undefined)[],
): void {
  if (!owner) return
  // One string that isn't a number makes the whole list texts: "2020" and "2021" can stay in a
  // cache of numbers, "Q1" and 3 can't. An empty string counts as text, though `Number` would make
  // it 0.
  const isText = entries.some((entry) => typeof entry === 'string' && !Number.isFinite(Number(entry || NaN)))
  if (isText) holdTexts(owner)
  // Literal values are children of the owner itself, cached ones lie a level deeper within a
  // reference. Both are found this way.
  const references = [owner, ...childrenOf(owner)]
  const cache = references.flatMap((one) => childrenOf(one)).find(({ localName }) => CACHES.includes(localName))
  if (!cache) return
  const levels = childrenOf(cache, 'lvl')
  // New entries have one level only. The first is the innermost, which is also the one that
  // `cachedPoints` reads.
  for (const outer of levels.slice(1)) cache.removeChild(outer)
  const holder = levels[0] ?? cache
  removeChildren(holder, 'pt')
  const count =
    childOf(cache, 'ptCount') ??
    cache.insertBefore(createElement(cache, 'ptCount'), childOf(cache, 'formatCode')?.nextSibling ?? cache.firstChild)
  count.setAttribute('val', String(entries.length))
  const end = childOf(holder, 'extLst') ?? null
  for (const [index, entry] of entries.entries()) {
    // A blank gets no point but still counts: 5, `null`, 7 gives a `ptCount` of 3 and points with
    // the indexes 0 and 2.
    if (entry === null || entry === undefined || (typeof entry === 'number' && !Number.isFinite(entry))) continue
    const point = holder.insertBefore(createElement(holder, 'pt'), end)
    point.setAttribute('idx', String(index))
    point.appendChild(createElement(holder, 'v')).textContent = String(entry)
  }
}

/** A reference to numbers can't hold texts: it becomes one to texts. */
function holdTexts(owner: Element): void {
  const numbers = childOf(owner, 'numRef')
  if (!numbers) return
  const texts = createElement(owner, 'strRef')
  const formula = childOf(numbers, 'f')
  // Appending moves the formula out of the old reference, so the new one still points at the same
  // cells.
  if (formula) texts.appendChild(formula)
  texts.appendChild(createElement(owner, 'strCache')).appendChild(createElement(owner, 'ptCount'))
  owner.replaceChild(texts, numbers)
}

export const isScatter = (plot: Element): boolean => plot.localName === 'scatterChart'
