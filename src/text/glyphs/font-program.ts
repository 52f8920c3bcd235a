import { readCff } from './cff'
import { readCharacterMap } from './character-map'
import { FontData } from './font-data'
import { trueTypeOutlines } from './truetype'

/** The glyphs of a font file as shapes. */
export interface FontProgram {
  readonly unitsPerEm: number
  readonly glyphCount: number
  /** The glyph of a character; 0 where the font has none, or doesn't say. */
  glyphOf(codePoint: number): number
  /** The glyph that a document names by a number of its own, which isn't always the glyph's place. */
  numbered(identifier: number): number
  /** In font units; nothing where the font doesn't say. */
  advance(glyph: number): number | undefined
  /**
   * SVG path data in font units, upwards; empty for blanks and for glyphs that are damaged. All steps are relative:
   * behind `M10 20` the glyph stands there.
   */
  outline(glyph: number): string
}

const versions = new Set(['\0\x01\0\0', 'OTTO', 'true', 'typ1'])

/**
 * Fonts that documents carry are often cut down to a few tables, which browsers refuse. All that is needed here are
 * the glyphs themselves. Nothing for data that holds none.
 */
export function readFontProgram(bytes: Uint8Array): FontProgram | undefined {
  const data = new FontData(bytes)
  try {
    if (data.tag(0) === 'ttcf') return readTables(data, data.uint32(12))
    if (versions.has(data.tag(0))) return readTables(data, 0)
    const isCff = data.byte(0) === 1 && data.byte(2) >= 4 && data.byte(3) >= 1 && data.byte(3) <= 4
    return isCff ? bareCff(data) : undefined
  } catch {
    return undefined
  }
}

function bareCff(data: FontData): FontProgram | undefined {
  const cff = readCff(data)
  return cff && { ...cff, outline: kept(cff.outline), glyphOf: () => 0, advance: () => undefined }
}

function readTables(data: FontData, start: number): FontProgram | undefined {
  const tables = new Map<string, FontData>()
  for (let index = 0, at = start + 12; index < data.uint16(start + 4); index++, at += 16) {
    const offset = data.uint32(at + 8)
    tables.set(data.tag(at), data.part(offset, offset + data.uint32(at + 12)))
  }
  const cffTable = tables.get('CFF ')
  const cff = cffTable && readCff(cffTable)
  const outlines = cff ?? trueTypeOutlines(tables)
  if (!outlines) return undefined
  const unitsPerEm = tables.get('head')?.uint16(18) || cff?.unitsPerEm || 1000
  const widths = tables.get('hmtx')
  const widthCount = Math.min(tables.get('hhea')?.uint16(34) ?? 0, (widths?.length ?? 0) >> 2)
  return {
    unitsPerEm,
    glyphCount: outlines.glyphCount,
    glyphOf: readCharacterMap(tables.get('cmap')),
    advance: (glyph) => (widthCount ? widths!.uint16(4 * Math.min(glyph, widthCount - 1)) : undefined),
    numbered: cff?.numbered ?? ((identifier) => identifier),
    outline: kept(outlines.outline),
  }
}

/** Texts show the same glyphs again and again. */
function kept(outline: (glyph: number) => string): (glyph: number) => string {
  const known = new Map<number, string>()
  return (glyph) => {
    let path = known.get(glyph)
    if (path === undefined) known.set(glyph, (path = outline(glyph)))
    return path
  }
}
