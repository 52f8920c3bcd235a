import { tag } from '@/ooxml'
import { isEqual } from '@/schema'
import type { PptxMeasure, PptxParagraphStyle } from '@/presentation/model'
import { PARAGRAPH_ATTRIBUTES, readParagraphStyle, shownParagraphStyle } from '../text/paragraph-style'
import { type EditableElement, fragment } from '../xml/editable'
import { colorXml, emu } from './markup'
import type { PartWriter } from './part-writer'

const spacing = (name: string, { unit, value }: PptxMeasure) =>
  tag(
    name,
    {},
    unit === 'pt'
      ? tag('a:spcPts', { val: Math.round(value * 100) })
      : tag('a:spcPct', { val: Math.round(value * 1000) }),
  )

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
  const now = shownParagraphStyle(readParagraphStyle(node, inherited, part.scope))
  const below = shownParagraphStyle(inherited)
  for (const { field, attribute, write, off } of PARAGRAPH_ATTRIBUTES) {
    const value = wanted[field]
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
    const { bulletColor, bulletFontFamily, bulletSize, themeRefs } = wanted
    put(
      now.bulletColor === bulletColor && now.themeRefs?.bulletColor === themeRefs?.bulletColor,
      ['a:buClr', 'a:buClrTx'],
      bulletColor
        ? `<a:buClr>${colorXml(bulletColor, themeRefs?.bulletColor)}</a:buClr>`
        : below.bulletColor && '<a:buClrTx/>',
    )
    put(
      now.bulletFontFamily === bulletFontFamily,
      ['a:buFont', 'a:buFontTx'],
      bulletFontFamily ? tag('a:buFont', { typeface: bulletFontFamily }) : below.bulletFontFamily && '<a:buFontTx/>',
    )
    put(
      isEqual(now.bulletSize, bulletSize),
      ['a:buSzTx', 'a:buSzPct', 'a:buSzPts'],
      bulletSize
        ? bulletSize.unit === 'pt'
          ? tag('a:buSzPts', { val: Math.round(bulletSize.value * 100) })
          : tag('a:buSzPct', { val: Math.round(bulletSize.value * 1000) })
        : below.bulletSize && '<a:buSzTx/>',
    )
  }
  if (!isEqual(now.tabStops, wanted.tabStops)) {
    const stops = (wanted.tabStops ?? []).map(({ position, align }) =>
      tag('a:tab', { pos: emu(position), algn: align ?? 'l' }),
    )
    if (stops.length > 0 || below.tabStops) node.put(fragment(`<a:tabLst>${stops.join('')}</a:tabLst>`))
    else node.remove('a:tabLst')
  }
}

function markXml(
  { bullet, bulletChar, autoNumber, autoNumberStart, bulletImage }: PptxParagraphStyle,
  part: PartWriter,
): string {
  if (!bullet) return '<a:buNone/>'
  if (autoNumber) return tag('a:buAutoNum', { type: autoNumber, startAt: autoNumberStart })
  const picture = bulletImage && part.save.media.relate(part, bulletImage)
  if (picture) return `<a:buBlip>${tag('a:blip', { 'r:embed': picture })}</a:buBlip>`
  return tag('a:buChar', { char: bulletChar ?? '•' })
}
