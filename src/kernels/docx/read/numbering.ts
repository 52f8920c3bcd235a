/*
 * Turns the numbering part into list definitions and tells what a list level gives to its
 * paragraphs. `readNumbering` first indexes the abstract lists, then resolves each `w:num` to the
 * abstract that holds its levels, lays the overrides of that `w:num` over them and builds one
 * definition. `readLevel` serves both the common levels and those that replace them. `listFormat`
 * works later on a finished definition and undoes the change of sign that `readLevel` made to the
 * indent.
 */
import type { NumberingLevel, ParagraphFormat, TextFormat } from '@/word/model'
import type { ListDefinition } from '../lists/labels'
import { childOf, childrenNamed, numberOf, switchOf, valueOf, type XmlElement } from '../xml/element'
import { defined, readParagraphFormat, readTextFormat, SIDES_OF_LINE } from './formats'
import type { WordTheme } from './theme'

/**
 * A level together with two facts that `NumberingLevel` has no place for here; they end up in
 * `__markerFormats` and `__legalLevels` of the definition.
 */
interface ReadLevel {
  readonly level: NumberingLevel
  readonly markerFormat: TextFormat
  readonly isLegal: boolean
}

const SUFFIXES: Readonly<Record<string, NumberingLevel['suffix']>> = { tab: 'tab', space: 'space', nothing: 'nothing' }

function readLevel(theme: WordTheme, element: XmlElement): ReadLevel {
  const properties = childOf(element, 'w:pPr')
  const { format } = readParagraphFormat(theme, properties)
  const markerFormat = readTextFormat(theme, childOf(element, 'w:rPr'))
  // The number format may be wrapped in `mc:AlternateContent`; that is looked into only when the
  // level has none directly.
  const numberFormat = childOf(element, 'w:numFmt') ?? childOf(childOf(element, 'mc:AlternateContent'), 'w:numFmt')
  const alignment = valueOf(element, 'w:lvlJc') ?? 'left'
  // A 'clear' entry removes a stop instead of setting one, so it can't supply the position.
  const stop = format.tabStops?.find((one) => one.alignment !== 'clear')
  // The model states a hanging indent as a positive number, so the sign of the first line is
  // turned: a first line indent of -18 pt becomes a hanging indent of 18, and a true first line
  // indent becomes a negative one.
  return {
    level: defined<NumberingLevel>({
      level: numberOf(element.attributes['w:ilvl']) ?? 0,
      start: numberOf(valueOf(element, 'w:start')) ?? 0,
      format: numberFormat?.attributes['w:val'] ?? 'decimal',
      levelText: valueOf(element, 'w:lvlText') ?? '',
      suffix: SUFFIXES[valueOf(element, 'w:suff') ?? 'tab'] ?? 'tab',
      alignment: SIDES_OF_LINE[alignment] ?? alignment,
      leftIndentPt: format.leftIndentPt,
      hangingIndentPt: format.firstLineIndentPt === undefined ? undefined : -format.firstLineIndentPt,
      tabStopPt: stop?.positionPt,
      markerFontFamily: markerFormat.fontFamily,
      markerFontSizePt: markerFormat.fontSizePt,
      markerColor: markerFormat.color,
      bulletPictureId: valueOf(element, 'w:lvlPicBulletId'),
      style: valueOf(element, 'w:pStyle'),
      restartAfter: numberOf(valueOf(element, 'w:lvlRestart')),
    }),
    markerFormat,
    isLegal: switchOf(element, 'w:isLgl') ?? false,
  }
}

export function readNumbering(theme: WordTheme, root: XmlElement | undefined): ListDefinition[] {
  // Both indexes are filled before the first `w:num` is resolved, because a list may link to an
  // abstract that stands later in the part.
  const abstracts = new Map<string, XmlElement>()
  const byStyleLink = new Map<string, XmlElement>()
  for (const abstract of childrenNamed(root, 'w:abstractNum')) {
    abstracts.set(abstract.attributes['w:abstractNumId'] ?? '', abstract)
    const link = valueOf(abstract, 'w:styleLink')
    if (link) byStyleLink.set(link, abstract)
  }
  // Several lists can share an abstract, so its levels are read once and kept by element. The kept
  // array must not be changed, or the overrides of one list would show in the others.
  const levelsOf = new Map<XmlElement, readonly ReadLevel[]>()
  return childrenNamed(root, 'w:num').flatMap((element): ListDefinition[] => {
    const abstractId = valueOf(element, 'w:abstractNumId') ?? ''
    const named = abstracts.get(abstractId)
    // A `w:num` that points to no known abstract gives no definition at all.
    if (!named) return []
    // A list that only links to a list style takes its levels from there.
    const link = valueOf(named, 'w:numStyleLink')
    // With no link, or with one that no abstract answers to, the named abstract is used itself.
    const abstract = (link && byStyleLink.get(link)) || named
    let common = levelsOf.get(abstract)
    if (!common) {
      common = childrenNamed(abstract, 'w:lvl').map((level) => readLevel(theme, level))
      levelsOf.set(abstract, common)
    }
    // Each list gets a map of its own, keyed by level number, so overrides replace entries here
    // and leave the shared array alone.
    const levels = new Map(common.map((one) => [one.level.level, one]))
    const startOverrides: Record<number, number> = {}
    for (const override of childrenNamed(element, 'w:lvlOverride')) {
      const index = numberOf(override.attributes['w:ilvl']) ?? 0
      const own = childOf(override, 'w:lvl')
      // A whole replacement level goes in first, so that a start override beside it applies to the
      // new level: a replacement that starts at 1 with an override of 5 ends up starting at 5.
      if (own) levels.set(index, readLevel(theme, own))
      const start = numberOf(valueOf(override, 'w:startOverride'))
      const level = levels.get(index)
      // An override of the start for a level that doesn't exist is passed over, since there is
      // nothing to number.
      if (start === undefined || !level) continue
      startOverrides[index] = start
      // Copied rather than assigned to, because the level may still be the object held in
      // `levelsOf`.
      levels.set(index, { ...level, level: { ...level.level, start } })
    }
    // Overrides can add levels at the end of the map, and the choice of `kind` below needs the
    // lowest level to come first.
    const all = [...levels.values()].sort((a, b) => a.level.level - b.level.level)
    const type = valueOf(abstract, 'w:multiLevelType')
    const isMultilevel = type === 'multilevel'
    const legal = all.filter((one) => one.isLegal).map((one) => one.level.level)
    const formats = all.filter((one) => Object.keys(one.markerFormat).length > 0)
    const name = valueOf(abstract, 'w:name')
    // The `abstractId` is that of the abstract that supplied the levels, so for a linked list it
    // differs from the one its `w:num` names.
    return [
      {
        id: element.attributes['w:numId'] ?? '',
        abstractId: abstract.attributes['w:abstractNumId'] ?? abstractId,
        ...(name !== undefined && { name }),
        kind: all[0]?.level.format === 'bullet' ? 'bullet' : isMultilevel ? 'multilevel' : 'numbering',
        ...(type !== undefined && { multiLevelType: type === 'multilevel' ? 'multiLevel' : type }),
        levels: all.map((one) => one.level),
        source: 'document',
        builtIn: false,
        modified: false,
        ...(Object.keys(startOverrides).length > 0 && { __startOverrides: startOverrides }),
        ...(legal.length > 0 && { __legalLevels: legal }),
        ...(formats.length > 0 && {
          __markerFormats: Object.fromEntries(formats.map((one) => [one.level.level, one.markerFormat])),
        }),
      },
    ]
  })
}

/** What a list gives to the format of its paragraphs, below what they say themselves. */
export function listFormat(definition: ListDefinition | undefined, level: number): ParagraphFormat {
  // Searched by level number and not by position, as a list may leave levels out. An unknown list
  // or level contributes no format.
  const found = definition?.levels.find((one) => one.level === level)
  if (!definition || !found) return {}
  return defined<ParagraphFormat>({
    leftIndentPt: found.leftIndentPt,
    firstLineIndentPt: found.hangingIndentPt === undefined ? undefined : -found.hangingIndentPt,
    listType: listTypeOf(definition, found),
    listLevel: level,
  })
}

/**
 * The level decides before the list does, so a bullet level inside a multilevel list still counts
 * as a bullet.
 */
function listTypeOf(definition: ListDefinition, level: NumberingLevel): ParagraphFormat['listType'] {
  if (level.format === 'bullet') return 'bullet'
  return definition.kind === 'multilevel' ? 'multilevel' : 'decimal'
}
