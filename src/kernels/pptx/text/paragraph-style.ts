/*
 * Reads paragraph properties over an inherited style and converts their attributes both ways by
 * one table. The cascade calls readParagraphStyle for the levels of a list, and a paragraph calls
 * it once more over the level it stands on. What is switched off stays in these styles, and
 * shownParagraphStyle strips it only for the final record. A stripped style shouldn't serve as a
 * base: it has lost the bullet's colour, font and size, which a nearer level may need when it
 * switches the bullet on.
 */
import type { PptxMeasure, PptxParagraphStyle, PptxTabStop, PptxTextAlign } from '@/presentation/model'
import { readPicture } from '../drawing/fill'
import type { Scope } from '../read/scope'
import { readColor } from '../theme/color'
import { childOf, defined, isOn, numberOf, pixelsOf, shareOf, type XmlElement } from '../xml/element'
import { readWantedPaint, themeTypeface } from './run-style'

type Mutable<T> = { -readonly [Key in keyof T]: T[Key] }

/**
 * How a field stands in an attribute. `off` is the text for the plain value, needed where an
 * inherited value has to be overruled. `write` takes never so that rules for booleans, numbers and
 * strings fit one list; a caller has to cast.
 */
export interface ParagraphRule {
  readonly field: keyof PptxParagraphStyle
  readonly attribute: string
  readonly read: (text: string) => unknown
  readonly write: (value: never) => string
  readonly off: string
}

const flag = { read: isOn, write: (value: boolean) => (value ? '1' : '0'), off: '0' }
/**
 * An attribute holds whole EMU, 9525 to a pixel, so writing rounds: 9.6 pixels become "91440".
 */
const pixels = { read: pixelsOf, write: (value: number) => String(Math.round(value * 9525)), off: '0' }
const text = { read: (value: string) => value, write: (value: string) => value }

export const PARAGRAPH_ATTRIBUTES: readonly ParagraphRule[] = [
  { field: 'marginLeft', attribute: 'marL', ...pixels },
  { field: 'marginRight', attribute: 'marR', ...pixels },
  {
    field: 'level',
    attribute: 'lvl',
    // Levels count from 0 to 8; text that is no number gives 0.
    read: (value) => Math.min(8, Math.max(0, numberOf(value) ?? 0)),
    write: (value: number) => String(value),
    off: '0',
  },
  { field: 'indent', attribute: 'indent', ...pixels },
  {
    field: 'align',
    attribute: 'algn',
    read: (value) => value as PptxTextAlign,
    // Files know only one of these two, and other programs refuse the other one.
    write: (value: PptxTextAlign) => (value === 'justDist' ? 'dist' : value),
    off: 'l',
  },
  { field: 'defaultTabSize', attribute: 'defTabSz', ...pixels, off: '914400' },
  { field: 'rtl', attribute: 'rtl', ...flag },
  { field: 'eastAsianLineBreak', attribute: 'eaLnBrk', ...flag, off: '1' },
  { field: 'fontAlign', attribute: 'fontAlgn', ...text, off: 'auto' },
  { field: 'latinLineBreak', attribute: 'latinLnBrk', ...flag },
  { field: 'hangingPunctuation', attribute: 'hangingPunct', ...flag },
]

const rules = new Map(PARAGRAPH_ATTRIBUTES.map((rule) => [rule.attribute, rule]))

const round = (value: number) => Math.round(value * 1000) / 1000

/**
 * Percent goes before points. A share of 0.9 gives 90 percent and "600" gives 6 points. With
 * neither, the result is undefined and still takes the place of the inherited spacing.
 */
function readSpacing(element: XmlElement): PptxMeasure | undefined {
  const percent = shareOf(childOf(element, 'a:spcPct')?.attributes.val)
  if (percent !== undefined) return { unit: 'percent', value: round(percent * 100) }
  const points = numberOf(childOf(element, 'a:spcPts')?.attributes.val)
  return points === undefined ? undefined : { unit: 'pt', value: points / 100 }
}

const SPACINGS = { 'a:lnSpc': 'lineSpacing', 'a:spcBef': 'spaceBefore', 'a:spcAft': 'spaceAfter' } as const

/**
 * The style of a paragraph by its properties and what it inherits, with what is switched off as false, 0 or its plain
 * value; `shownParagraphStyle` leaves that out.
 */
export function readParagraphStyle(
  properties: XmlElement | undefined,
  base: PptxParagraphStyle,
  scope: Scope,
): PptxParagraphStyle {
  // Without properties the very same object goes back, which lets the cache of shownParagraphStyle
  // find it again.
  if (!properties) return base
  const { inheritance, part } = scope
  // The base may be shared by many paragraphs, so fields are set and deleted on a copy only.
  const style: Mutable<PptxParagraphStyle> = { ...base }
  const fields = style as Record<string, unknown>
  let refs = style.themeRefs
  // Keeps the theme reference in step with the colour or font just read, as a stale one would name
  // a theme value that no longer applies. It makes a new object because the old one may still be
  // the base's.
  const refer = (field: 'bulletColor' | 'bulletFontFamily', reference: string | undefined) => {
    const { [field]: _, ...others } = refs ?? {}
    refs = reference ? { ...others, [field]: reference } : others
  }
  for (const [name, value] of Object.entries(properties.attributes)) {
    const rule = rules.get(name)
    if (rule) fields[rule.field] = rule.read(value)
  }
  // The kinds of bullet exclude each other, so an inherited character, number or picture goes
  // before another is set. Colour, font and size stay, as they apply to whichever kind follows.
  const noBullet = () => {
    delete style.bulletChar
    delete style.autoNumber
    delete style.autoNumberStart
    delete style.bulletImage
  }
  for (const child of properties.children) {
    const { name, attributes } = child
    const spacing = SPACINGS[name as keyof typeof SPACINGS]
    if (spacing) {
      style[spacing] = readSpacing(child)
      continue
    }
    switch (name) {
      case 'a:buNone':
        noBullet()
        // Overrules an inherited bullet.
        style.bullet = false
        break
      case 'a:buChar':
        noBullet()
        style.bullet = true
        style.bulletChar = attributes.char
        break
      case 'a:buAutoNum':
        noBullet()
        style.bullet = true
        style.autoNumber = attributes.type
        // A start of 1 is usual and isn't recorded. An inherited start of 5 is already gone by
        // now, so numbering without startAt doesn't take it over.
        if (attributes.startAt && attributes.startAt !== '1') style.autoNumberStart = numberOf(attributes.startAt)
        break
      case 'a:buBlip':
        noBullet()
        style.bullet = true
        style.bulletImage = readPicture(childOf(child, 'a:blip'), part)
        break
      case 'a:buClr': {
        const color = readColor(child, inheritance.palette)
        // Own colour and "follow the text" exclude each other, as they do for font and size below;
        // setting one removes the other.
        style.bulletColor = color?.css
        delete style.bulletColorFollowText
        refer('bulletColor', color?.ref)
        break
      }
      case 'a:buClrTx':
        delete style.bulletColor
        style.bulletColorFollowText = true
        refer('bulletColor', undefined)
        break
      case 'a:buFont':
        style.bulletFontFamily = themeTypeface(attributes.typeface, inheritance)
        delete style.bulletFontFollowText
        // Typefaces that begin with a plus, such as "+mj-lt", point to a font of the theme. The
        // style holds the resolved name, the reference keeps the link.
        refer('bulletFontFamily', attributes.typeface?.startsWith('+') ? attributes.typeface : undefined)
        break
      case 'a:buFontTx':
        delete style.bulletFontFamily
        refer('bulletFontFamily', undefined)
        style.bulletFontFollowText = true
        break
      case 'a:buSzPct':
        // A share of 0.75 gives 75; a missing size counts as 100 percent.
        style.bulletSize = { unit: 'percent', value: round((shareOf(attributes.val) ?? 1) * 100) }
        delete style.bulletSizeFollowText
        break
      case 'a:buSzPts':
        style.bulletSize = { unit: 'pt', value: (numberOf(attributes.val) ?? 0) / 100 }
        delete style.bulletSizeFollowText
        break
      case 'a:buSzTx':
        delete style.bulletSize
        style.bulletSizeFollowText = true
        break
      case 'a:tabLst':
        // Replaces the inherited stops as a whole, so an empty list clears them. Left alignment is
        // the usual one and isn't noted.
        style.tabStops = child.children.map(({ attributes: { pos, algn } }): PptxTabStop =>
          defined({ position: pixelsOf(pos) ?? 0, align: algn && algn !== 'l' ? algn : undefined }),
        )
        break
    }
  }
  const wanted = readWantedPaint(properties, scope)
  if (wanted) style.wantedBulletPaint = wanted
  if (refs && Object.keys(refs).length > 0) style.themeRefs = refs
  else delete style.themeRefs
  return style
}

/**
 * Fields whose usual value isn't false, 0 or absent. The tab size of 96 pixels is the 914400 EMU
 * of the table above.
 */
const PLAIN: Readonly<Partial<Record<keyof PptxParagraphStyle, unknown>>> = {
  align: 'l',
  fontAlign: 'auto',
  eastAsianLineBreak: true,
  defaultTabSize: 96,
}

/**
 * Keyed by the style object itself, so a style must not change once it has been shown. Entries go
 * when their style does.
 */
const shown = new WeakMap<PptxParagraphStyle, PptxParagraphStyle>()

/** The style without what is switched off or usual: the form in which records hold it. */
export function shownParagraphStyle(style: PptxParagraphStyle): PptxParagraphStyle {
  let found = shown.get(style)
  if (found) return found
  const kept: Record<string, unknown> = {}
  for (const [field, value] of Object.entries(style)) {
    const plain = PLAIN[field as keyof PptxParagraphStyle]
    // A margin of 0 is dropped, while a tab size of 0 is kept because only 96 is plain for it.
    if (field in PLAIN ? value === plain : value === undefined || value === false || value === 0) {
      if (field !== 'eastAsianLineBreak' || value !== false) continue
    }
    if (Array.isArray(value) && value.length === 0) continue
    kept[field] = value
  }
  // The look of a bullet counts only where there is one.
  if (!kept.bullet) {
    // Covers the fields that begin with "bullet" and also wantedBulletPaint.
    for (const field of Object.keys(kept)) if (/^(?:b|wantedB)ullet/.test(field)) delete kept[field]
    const { bulletColor: _, bulletFontFamily: __, ...others } = (kept.themeRefs ?? {}) as Record<string, string>
    if (Object.keys(others).length > 0) kept.themeRefs = others
    else delete kept.themeRefs
  }
  // Paragraphs of equal style share this record, hence frozen; readParagraph spreads it into its
  // own.
  found = Object.freeze(kept) as PptxParagraphStyle
  shown.set(style, found)
  return found
}
