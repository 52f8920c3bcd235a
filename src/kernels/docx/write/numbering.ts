/*
 * Brings the list definitions of a document into the markup of its numbering part and returns the
 * new markup. A list that the markup holds and whose levels and abstractId are as before is passed
 * over. Each other list gets a w:num that points to an abstractNum, either one with matching
 * levels or a newly written one. The loop runs over the lists that the document has now, so
 * elements of lists that are gone stay in the markup.
 */
import { EditablePart } from '@/ooxml'
import { type NumberingLevel, stableStringify, type WordDocument } from '@/word/model'
import { type ListDefinition, markerFormat } from '../lists/labels'
import { tag, units, valueTag, writeProperties } from './property-table'
import { textRules } from './text-format'

function writeLevel(level: NumberingLevel, definition: ListDefinition): string {
  const { leftIndentPt, hangingIndentPt = 0, tabStopPt } = level
  const text = writeProperties(textRules, markerFormat(definition, level), undefined)
  const stop = tabStopPt === undefined ? '' : `<w:tabs><w:tab w:val="num" w:pos="${units(tabStopPt)}"/></w:tabs>`
  // A hanging indent below zero is a first line that starts further in: -18 gives w:firstLine for
  // 18 and no w:hanging.
  const indent = tag('w:ind', {
    'w:left': units(leftIndentPt),
    'w:hanging': hangingIndentPt >= 0 ? units(hangingIndentPt) : undefined,
    'w:firstLine': hangingIndentPt < 0 ? units(-hangingIndentPt) : undefined,
  })
  // The schema fixes the order of these children, so a new one has to go in at its own place.
  return (
    `<w:lvl w:ilvl="${level.level}">${valueTag('w:start', level.start)}${valueTag('w:numFmt', level.format)}` +
    `${valueTag('w:lvlRestart', level.restartAfter)}${valueTag('w:pStyle', level.style)}` +
    `${definition.__legalLevels?.includes(level.level) ? '<w:isLgl/>' : ''}${valueTag('w:suff', level.suffix ?? 'tab')}` +
    `${valueTag('w:lvlText', level.levelText)}${valueTag('w:lvlPicBulletId', level.bulletPictureId)}` +
    `${valueTag('w:lvlJc', level.alignment ?? 'left')}<w:pPr>${stop}${indent}</w:pPr>${text && `<w:rPr>${text}</w:rPr>`}</w:lvl>`
  )
}

const levelsKey = ({ levels }: ListDefinition) => stableStringify(levels)
const isSameList = (a: ListDefinition, b: ListDefinition) =>
  levelsKey(a) === levelsKey(b) && a.abstractId === b.abstractId

/** New and changed lists. A changed one gets levels of its own, so that others which share them stay. */
export function writeNumbering(document: WordDocument, original: WordDocument, source: string): string {
  const part = new EditablePart(source)
  const { root } = part
  const known = new Map(original.numberingDefinitions.map((one) => [one.id, one]))
  const elements = new Map(
    root.children.filter((one) => one.name === 'w:num').map((one) => [one.attributes['w:numId'], one]),
  )
  const abstracts = new Set(
    root.children.filter((one) => one.name === 'w:abstractNum').map((one) => one.attributes['w:abstractNumId']!),
  )
  // Starting at -1 gives the first abstract list of an empty part the number 0. Ids that aren't
  // numbers count as 0.
  let highest = [...abstracts].reduce((most, id) => Math.max(most, Number(id) || 0), -1)
  /** Lists that restart others share their levels. */
  const written = new Map<string, string>()
  for (const definition of document.numberingDefinitions as readonly ListDefinition[]) {
    const element = elements.get(definition.id)
    const before = known.get(definition.id)
    if (element && before && (before === definition || isSameList(before, definition))) continue
    // Starts are evened out before comparing, so lists that differ in nothing else, say one from 1
    // and one from 5, have the same key and can share levels.
    const plainLevels = definition.levels.map((level) => ({ ...level, start: 0 }))
    const key = `${definition.abstractId} ${stableStringify(plainLevels)}`
    const own = [...known.values()].find(
      (one) =>
        one.abstractId === definition.abstractId &&
        stableStringify(one.levels.map((level) => ({ ...level, start: 0 }))) === stableStringify(plainLevels),
    )
    // Levels in the source come first, then those written earlier in this loop. The set holds ids
    // from the source, so a list never reuses an abstractId that has no element there.
    let abstractId = own && abstracts.has(own.abstractId ?? '') ? own.abstractId! : written.get(key)
    if (abstractId === undefined) {
      abstractId = String(++highest)
      written.set(key, abstractId)
      const type = definition.kind === 'multilevel' ? 'multilevel' : 'hybridMultilevel'
      const levels = definition.levels.map((level) => writeLevel(level, definition)).join('')
      root.insert(
        `<w:abstractNum w:abstractNumId="${abstractId}">${valueTag('w:multiLevelType', type)}${valueTag('w:name', definition.name)}${levels}</w:abstractNum>`,
      )
    }
    const overrides = Object.entries(definition.__startOverrides ?? {}).map(
      ([level, start]) => `<w:lvlOverride w:ilvl="${level}">${valueTag('w:startOverride', start)}</w:lvlOverride>`,
    )
    // The number stays the definition's id, because paragraphs name their list by it.
    const xml = `<w:num w:numId="${definition.id}">${valueTag('w:abstractNumId', abstractId)}${overrides.join('')}</w:num>`
    if (element) root.replace(element, xml)
    else root.insert(xml)
  }
  return part.write()
}
