/*
 * Changes the properties of a paragraph so that, together with what it inherits, they give the
 * wanted style. Three styles are compared: what the element gives now, what is wanted, and what
 * would be left without the element's own settings. What already fits is left alone, and what
 * inheritance gives is mostly removed from the element. The rest is written out, including
 * explicit values that switch an inherited setting off.
 */
import { tag } from '@/ooxml'
import { keepWantedFill } from '@/graphics/colour'
import { isEqual } from '@/schema'
import type { PptxMeasure, PptxParagraphStyle } from '@/presentation/model'
import { PARAGRAPH_ATTRIBUTES, readParagraphStyle, shownParagraphStyle } from '../text/paragraph-style'
import { type EditableElement, fragment } from '../xml/editable'
import { colorXml, emu } from './markup'
import type { PartWriter } from './part-writer'
import { letterFill } from './run-style'

/**
 * Points are written in hundredths and percentages in thousandths: 12 pt becomes 1200, and 90
 * percent becomes 90000.
 */
const spacing = (name: string, { unit, value }: PptxMeasure) =>
  tag(
    name,
    {},
    unit === 'pt'
      ? tag('a:spcPts', { val: Math.round(value * 100) })
      : tag('a:spcPct', { val: Math.round(value * 1000) }),
  )

/**
 * The last entry is written when no value is wanted but one is inherited, since leaving the
 * element out would bring the inherited one back.
 */
const SPACINGS = [
  ['lineSpacing', 'a:lnSpc', { unit: 'percent', value: 100 }],
  ['spaceBefore', 'a:spcBef', { unit: 'pt', value: 0 }],
  ['spaceAfter', 'a:spcAft', { unit: 'pt', value: 0 }],
] as const

const MARKS = ['a:buNone', 'a:buChar', 'a:buAutoNum', 'a:buBlip']
const MARK_FIELDS = ['bullet', 'bulletChar', 'autoNumber', 'autoNumberStart', 'bulletImage'] as const

/** Makes paragraph properties say what a style says; what is inherited isn't written. */
export function writeParagraphStyle(
  node: EditableElement,
  wanted: PptxParagraphStyle,
  inherited: PptxParagraphStyle,
  part: PartWriter,
): void {
  // `written` is kept beside the shown form because the bullet's colour, font and size are
  // compared with it further down.
  const written = readParagraphStyle(node, inherited, part.scope)
  const now = shownParagraphStyle(written)
  const below = shownParagraphStyle(inherited)
  for (const { field, attribute, write, off } of PARAGRAPH_ATTRIBUTES) {
    const value = wanted[field]
    // The level decides what is inherited, so `writeParagraph` sets it before this is called.
    if (field === 'level' || isEqual(now[field], value)) continue
    if (isEqual(below[field], value)) node.set(attribute, undefined)
    else node.set(attribute, value === undefined ? off : write(value as never))
  }
  for (const [field, name, usual] of SPACINGS) {
    const value = wanted[field]
    if (isEqual(now[field], value)) continue
    if (isEqual(below[field], value)) node.remove(name)
    else node.put(fragment(spacing(name, value ?? usual)))
  }
  // A paragraph has one mark at most, so its fields are compared together and any old mark goes
  // before a new one is inserted. If the inherited mark is the wanted one, none is written.
  if (MARK_FIELDS.some((field) => !isEqual(now[field], wanted[field]))) {
    node.remove(...MARKS)
    const isInherited = MARK_FIELDS.every((field) => isEqual(below[field], wanted[field]))
    if (!isInherited) node.insert(fragment(markXml(wanted, part)))
  }
  const put = (isSame: boolean, names: readonly string[], markup: string | undefined) => {
    if (isSame) return
    node.remove(...names)
    if (markup) node.insert(fragment(markup))
  }
  if (wanted.bullet) {
    // What lines without bullets have for them shows as soon as they get one.
    const { bulletColor, bulletFontFamily, bulletSize, themeRefs, wantedBulletPaint: paint } = wanted
    // The theme reference counts as well as the colour: the same colour without its reference
    // would no longer follow the theme.
    const isInherited =
      inherited.bulletColor === bulletColor && inherited.themeRefs?.bulletColor === themeRefs?.bulletColor
    if (!isEqual(written.wantedBulletPaint, paint)) keepWantedFill(node, paint && letterFill(paint).write())
    put(
      written.bulletColor === bulletColor && written.themeRefs?.bulletColor === themeRefs?.bulletColor,
      ['a:buClr', 'a:buClrTx'],
      bulletColor
        ? isInherited
          ? undefined
          : `<a:buClr>${colorXml(bulletColor, themeRefs?.bulletColor)}</a:buClr>`
        : inherited.bulletColor && '<a:buClrTx/>',
    )
    // The theme's name for a font goes before the font it stands for. `a:buFontTx` is needed only
    // against an inherited font and makes the bullet follow the text.
    put(
      written.bulletFontFamily === bulletFontFamily &&
        written.themeRefs?.bulletFontFamily === themeRefs?.bulletFontFamily,
      ['a:buFont', 'a:buFontTx'],
      bulletFontFamily
        ? tag('a:buFont', { typeface: themeRefs?.bulletFontFamily ?? bulletFontFamily })
        : inherited.bulletFontFamily && '<a:buFontTx/>',
    )
    put(
      isEqual(written.bulletSize, bulletSize),
      ['a:buSzTx', 'a:buSzPct', 'a:buSzPts'],
      bulletSize
        ? bulletSize.unit === 'pt'
          ? tag('a:buSzPts', { val: Math.round(bulletSize.value * 100) })
          : tag('a:buSzPct', { val: Math.round(bulletSize.value * 1000) })
        : inherited.bulletSize && '<a:buSzTx/>',
    )
  }
  if (!isEqual(now.tabStops, wanted.tabStops)) {
    const stops = (wanted.tabStops ?? []).map(({ position, align }) =>
      tag('a:tab', { pos: emu(position), algn: align ?? 'l' }),
    )
    // An empty list is written on purpose when tab stops are inherited, because without one they
    // would still apply.
    if (stops.length > 0 || below.tabStops) node.put(fragment(`<a:tabLst>${stops.join('')}</a:tabLst>`))
    else node.remove('a:tabLst')
  }
}

/**
 * The first that applies wins: no bullet, numbering, picture, character. A picture that can't be
 * related falls through to the character, and `•` is used if there is none.
 */
function markXml(
  { bullet, bulletChar, autoNumber, autoNumberStart, bulletImage }: PptxParagraphStyle,
  part: PartWriter,
): string {
  if (!bullet) return '<a:buNone/>'
  if (autoNumber) return tag('a:buAutoNum', { type: autoNumber, startAt: autoNumberStart })
  const picture = bulletImage && part.relateMedia(bulletImage)
  if (picture) return `<a:buBlip>${tag('a:blip', { 'r:embed': picture })}</a:buBlip>`
  return tag('a:buChar', { char: bulletChar ?? '•' })
}
