import { findTable, FS_TYPE, fontOutlineKind, readFsType, readTableDirectory, viewOf } from '../sfnt'

/** The family, weight and style that a text asks for. */
export interface FontRun {
  readonly fontFamily: string
  readonly fontWeight: number
  readonly fontStyle: 'normal' | 'italic'
}

export interface FaceAssessment {
  readonly sameFamily: boolean
  /** The face is the one asked for. */
  readonly matches: boolean
  readonly simulateBold: boolean
  readonly simulateItalic: boolean
  /** The face, drawn bold or slanted where it must be, stands for the one asked for. */
  readonly canSynthesize: boolean
  /** Names the face in messages. */
  readonly label: string
}

const NAME = { family: 1, fullName: 4, postScript: 6, typographicFamily: 16 } as const

/** Compares a font program with what a text asks for. */
export function assessFontFace(bytes: Uint8Array, run: FontRun): FaceAssessment {
  const names = readNames(bytes)
  const { weightClass, bold, italic } = readStyle(bytes)
  const family = run.fontFamily.trim().toLowerCase()
  const isNamed = (id: number) => (names.get(id) ?? []).some((name) => name.trim().toLowerCase() === family)
  const postScriptName = names.get(NAME.postScript)?.[0]
  const isSymbol = family === 'symbol' && postScriptName?.toLowerCase() === 'symbolmt'
  const sameFamily = isNamed(NAME.family) || isNamed(NAME.typographicFamily) || isNamed(NAME.postScript) || isSymbol

  const wantsBold = run.fontWeight === 700
  const styleMatches = italic === (run.fontStyle === 'italic')
  const weightMatches =
    weightClass === run.fontWeight ||
    (isNamed(NAME.family) && ((run.fontWeight === 400 && bold === false) || (wantsBold && bold === true)))
  const simulateBold = sameFamily && wantsBold && !weightMatches && bold === false
  const simulateItalic = sameFamily && run.fontStyle === 'italic' && !italic

  const familyLabel = names.get(NAME.family)?.[0] ?? postScriptName ?? 'unknown font'
  const faceLabel = postScriptName ?? names.get(NAME.fullName)?.[0] ?? familyLabel
  return {
    sameFamily,
    matches: sameFamily && styleMatches && weightMatches,
    simulateBold,
    simulateItalic,
    canSynthesize: sameFamily && (weightMatches || simulateBold) && (styleMatches || simulateItalic),
    label:
      styleMatches && weightMatches
        ? familyLabel
        : `${faceLabel} (${weightClass ?? 'unknown weight'} ${italic ? 'italic' : 'normal'})`,
  }
}

/** The font's own name, as far as PDF files may hold it. */
export function postScriptNameOf(bytes: Uint8Array): string {
  return (
    readNames(bytes)
      .get(NAME.postScript)?.[0]
      ?.replace(/[^A-Za-z0-9._-]/g, '') || 'Font'
  )
}

function readStyle(bytes: Uint8Array): { weightClass?: number; bold?: boolean; italic: boolean } {
  const tables = readTableDirectory(bytes) ?? []
  const os2 = findTable(bytes, tables, 'OS/2')
  const head = findTable(bytes, tables, 'head')
  const macStyle = head && head.length >= 46 ? viewOf(head).getUint16(44) : undefined
  const macItalic = macStyle !== undefined && (macStyle & 2) !== 0
  if (os2 && os2.length >= 64) {
    const selection = viewOf(os2).getUint16(62)
    return {
      weightClass: viewOf(os2).getUint16(4),
      bold: (selection & 0x20) !== 0,
      italic: (selection & 0x201) !== 0 || macItalic,
    }
  }
  return { ...(macStyle !== undefined && { bold: (macStyle & 1) !== 0 }), italic: macItalic }
}

/** Name id → its values in all languages, English ones first. */
function readNames(bytes: Uint8Array): Map<number, string[]> {
  const names = new Map<number, string[]>()
  const table = findTable(bytes, readTableDirectory(bytes) ?? [], 'name')
  if (!table || table.length < 6) return names
  const view = viewOf(table)
  const strings = view.getUint16(4)
  const records = Math.min(view.getUint16(2), Math.floor((table.length - 6) / 12))
  const wide = new TextDecoder('utf-16be')
  const narrow = new TextDecoder('latin1')
  for (let record = 6; record < 6 + 12 * records; record += 12) {
    const platform = view.getUint16(record)
    const id = view.getUint16(record + 6)
    const start = strings + view.getUint16(record + 10)
    const value = table.subarray(start, start + view.getUint16(record + 8))
    const text = (platform === 1 ? narrow : wide).decode(value).replaceAll('\0', '')
    const known = names.get(id) ?? []
    const isEnglish = platform === 3 && (view.getUint16(record + 4) & 0x3ff) === 9
    names.set(id, isEnglish ? [text, ...known] : [...known, text])
  }
  return names
}

/**
 * Throws where a font program may not be embedded as a subset of its outlines. `isConfirmed` is the resolver's own
 * permission, which a font with PostScript outlines needs when it doesn't tell its rights.
 */
export function checkEmbeddingPermission(bytes: Uint8Array, label: string, isConfirmed = false): void {
  const rights = readFsType(bytes)
  if (rights === undefined) {
    if (fontOutlineKind(bytes) === 'truetype' || isConfirmed) return
    throw new Error(`${label} has no TrueType outlines, and its embedding permissions could not be confirmed.`)
  }
  if (rights & (FS_TYPE.restricted | FS_TYPE.bitmapsOnly)) throw new Error(`${label} forbids embedding its outlines.`)
  if (rights & FS_TYPE.noSubsetting) throw new Error(`${label} forbids subsetting its outlines.`)
}
