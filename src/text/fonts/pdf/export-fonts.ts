/*
 * Finds, checks and embeds the font for an exported text. A list marker's symbol font is tried
 * first, then the font of the run, and last a standard font. Both embedding routes ask the
 * resolver, load the bytes, compare the face with the request and embed it; what the drawing must
 * know besides, such as simulated emphasis, fallbacks or the symbol to draw, goes into the font
 * records. Failures travel as exceptions to the entry point, which turns them into a warning or a
 * final error depending on the options. The preview resolver at the end wraps another resolver and
 * checks its bytes before an export sees them.
 */
import { type PDFDocument, type PDFFont, StandardFonts } from '@cantoo/pdf-lib'
import { readSfntCmapCoverage } from '../coverage'
import { OfficeFontResolver } from '../office-resolver'
import {
  failureMessage,
  type FontResolution,
  type FontResolver,
  isAbortError,
  throwIfFontResolutionAborted,
} from '../resolution'
import { splitFamilyList } from '../stacks'
import { parseUnicodeRange } from '../unicode-range'
import { selectCollectionFace } from './collection'
import { embedFontProgram, type PdfFontDiagnostic } from './embed'
import { assessFontFace, checkEmbeddingPermission, type FaceAssessment, type FontRun } from './face'
import { type FallbackFont, recordFont } from './font-records'
import { stripAatTables } from './program'

/** A text of an exported page, as far as its font goes. */
export interface ExportTextRun extends FontRun {
  readonly text: string
  /** The whole list of families that the text names. */
  readonly cssFontFamily?: string
  /** The symbol font and character that a list marker was mapped from. */
  readonly sourceGlyph?: { readonly family: string; readonly character: string; readonly fontSize?: number }
}

export interface ExportFontOptions {
  /**
   * Without it no font program can be embedded: the ordinary export uses a standard font, and the
   * strict modes fail.
   */
  readonly fontResolver?: FontResolver
  readonly documentId?: string
  readonly signal?: AbortSignal
  /** Only the document's own fonts will do. */
  readonly requireOriginalFonts?: boolean
  /** Its regular face may then be drawn bold or slanted, where the family has no other. */
  readonly allowOriginalFontSynthesis?: boolean
  /**
   * PDF/A-2b makes a failure of the run's font or of one of its fallbacks final. A failed symbol
   * font still gives way to the run's font, which must then be embedded.
   */
  readonly conformance?: 'pdf' | 'pdfa-2b'
}

/** An export that may use the document's own fonts only lacks one of them. */
export class OriginalPdfFontError extends Error {
  override readonly name = 'OriginalPdfFontError'
}

/**
 * The embedded font for a text. The ordinary export ends with a standard font and a warning where none can be
 * embedded; PDF/A-2b and exports with original fonts only fail instead.
 */
export async function resolveExportFont(
  document: PDFDocument,
  run: ExportTextRun,
  characters: string,
  options: ExportFontOptions,
  diagnostics: PdfFontDiagnostic[],
): Promise<PDFFont> {
  const context: ExportContext = { document, run, options, diagnostics }
  if (run.sourceGlyph) {
    const { family } = run.sourceGlyph
    try {
      return await embedSymbolFont(context, run.sourceGlyph)
    } catch (error) {
      // Comes before any other handling, so that a cancelled export isn't reported as a missing
      // font. The other catch blocks keep the same order.
      throwIfFontResolutionAborted(options)
      const reason = failureMessage(error)
      if (options.requireOriginalFonts) {
        throw new OriginalPdfFontError(`Cannot embed original symbol font ${family}: ${reason}`, { cause: error })
      }
      warn(diagnostics, family, `${reason} Using ${run.fontFamily} for the list marker.`)
    }
  }

  const face = `${run.fontFamily} (${run.fontWeight} ${run.fontStyle})`
  // Stands in the final message when there is no resolver; a failed attempt replaces it with its
  // own reason.
  let reason = 'No export font provider is configured.'
  if (options.fontResolver) {
    try {
      return await embedRunFont(context, characters)
    } catch (error) {
      throwIfFontResolutionAborted(options)
      reason = failureMessage(error)
      if (options.requireOriginalFonts) {
        throw new OriginalPdfFontError(`Cannot embed original font ${face}: ${reason}`, { cause: error })
      }
      if (options.conformance === 'pdfa-2b') {
        throw new Error(`PDF/A-2b requires an embedded font for ${run.fontFamily}: ${reason}`, { cause: error })
      }
    }
  }
  // With a resolver, the block above has already returned or thrown in both strict modes, so these
  // two checks catch only its absence.
  if (options.requireOriginalFonts) throw new OriginalPdfFontError(`Cannot embed original font ${face}: ${reason}`)
  if (options.conformance === 'pdfa-2b') {
    throw new Error(`PDF/A-2b requires a font resolver with embeddable bytes for ${run.fontFamily}.`)
  }
  // A standard font is only referred to by name and brings no program into the file, which is why
  // PDF/A-2b can't end here.
  const standard = standardFontFor(run)
  const font = await document.embedFont(standard)
  warn(diagnostics, run.fontFamily, `Using standard PDF font ${standard} for ${face}. ${reason}`)
  return font
}

interface ExportContext {
  readonly document: PDFDocument
  readonly run: ExportTextRun
  readonly options: ExportFontOptions
  readonly diagnostics: PdfFontDiagnostic[]
}

/**
 * Unlike the run's font, a symbol font must be the declared family even in the ordinary export,
 * because another font may show a different sign for the same character. Any failure is thrown,
 * and the caller decides whether the run's font may take over.
 */
async function embedSymbolFont(
  { document, run, options, diagnostics }: ExportContext,
  glyph: NonNullable<ExportTextRun['sourceGlyph']>,
): Promise<PDFFont> {
  // Asks for both the original character and the mapped text, as only the font's character map
  // will tell which of them it holds.
  const answer = await ask(options, { ...run, fontFamily: glyph.family }, glyph.character + run.text)
  if (answer.missing || answer.substituted || answer.embeddingAllowed === false) {
    throw new Error(answer.message ?? 'The declared symbol font is unavailable for embedding.')
  }
  const program = await loadProgram(answer, options.signal)
  if (!program) throw new Error('No source font program was supplied.')
  // embedFontProgram strips the same tables itself. Doing it here as well means that the face and
  // its coverage are judged on the bytes that will be embedded.
  const prepared = stripAatTables(program)
  const assessment = assessFontFace(prepared, { ...run, fontFamily: glyph.family })
  if (!assessment.sameFamily || (options.requireOriginalFonts && !isOriginal(assessment, answer, options))) {
    throw new Error(`The supplied symbol program is ${assessment.label}.`)
  }
  const covers = readSfntCmapCoverage(prepared)
  // The original character wins over the mapped text. A candidate must be exactly one code point
  // that the font covers, so empty and longer texts drop out. If a marker has U+F0B7 mapped to
  // U+2022 and the font covers only the latter, U+2022 is recorded.
  const symbolText = [glyph.character, run.text].find((text) => {
    const codePoint = text.codePointAt(0)
    return codePoint !== undefined && String.fromCodePoint(codePoint) === text && covers?.(codePoint)
  })
  if (symbolText === undefined) throw new Error('The declared font does not contain the requested symbol.')
  const isConfirmed = answer.embeddingAllowed === true
  const font = await embedFontProgram(document, program, { fontFamily: glyph.family }, isConfirmed, diagnostics)
  if (recordEmphasis(font, assessment)) {
    const message = `Embedded ${assessment.label} for ${glyph.family} and simulated the requested emphasis.`
    warn(diagnostics, glyph.family, message)
  }
  recordFont(font, { symbolText })
  return font
}

/**
 * Accepts a substitute in the ordinary export and warns about it. The main font has to succeed,
 * whereas a fallback that fails usually costs no more than a warning.
 */
async function embedRunFont(context: ExportContext, characters: string): Promise<PDFFont> {
  const { document, run, options, diagnostics } = context
  const { fontFamily } = run
  const answer = await ask(options, run, characters)
  if (answer.embeddingAllowed === false) throw new Error(`Embedding is not allowed for ${fontFamily}.`)
  const program = await loadProgram(answer, options.signal)
  if (!program) throw new Error(answer.message ?? `No font bytes were returned for ${fontFamily}.`)
  const assessment = assessFontFace(program, run)
  if (options.requireOriginalFonts && !isOriginal(assessment, answer, options)) {
    throw new Error(`The supplied font program is ${assessment.label}.`)
  }
  const font = await embedFontProgram(document, program, run, answer.embeddingAllowed === true, diagnostics)
  // Emphasis is judged against the family that was supplied, not the one requested. If a text asks
  // for family A at 700 and gets a regular face of family B, the assessment above finds another
  // family and simulates nothing; this one finds B without its bold and has it simulated.
  const isSimulated = recordEmphasis(font, assessOwnFace(program, run, answer))
  if (!assessment.matches) {
    const message = `Embedded ${assessment.label} for ${fontFamily} (${run.fontWeight} ${run.fontStyle}).`
    warn(diagnostics, fontFamily, isSimulated ? `${message} Simulated the requested emphasis.` : message)
  }

  const fallbacks: FallbackFont[] = []
  for (const fallback of answer.fallbackFonts ?? []) {
    try {
      const embedded = await embedFallback(context, fallback)
      if (embedded) fallbacks.push(embedded)
    } catch (error) {
      throwIfFontResolutionAborted(options)
      // A PDF/A-2b export can't go on with a fallback missing, and an abort is never reduced to a
      // warning.
      if (isAbortError(error) || options.conformance === 'pdfa-2b') throw error
      warn(diagnostics, fallback.resolvedFamily ?? fontFamily, failureMessage(error))
    }
  }
  // recordFont merges with what is already there, so the emphasis noted above survives.
  recordFont(font, { fallbacks })
  return font
}

async function embedFallback(
  { document, run, options, diagnostics }: ExportContext,
  fallback: FontResolution,
): Promise<FallbackFont | undefined> {
  // This name serves the messages and the diagnostics; whether the fallback counts as original is
  // still measured against the run's family.
  const fontFamily = fallback.resolvedFamily ?? run.fontFamily
  if (fallback.embeddingAllowed === false) throw new Error(`Embedding is not allowed for ${fontFamily}.`)
  const program = await loadProgram(fallback, options.signal)
  if (!program) throw new Error(`No font bytes were returned for ${fontFamily}.`)
  const assessment = assessFontFace(program, run)
  // Leaves the fallback out without a warning, unlike the failures above, which are thrown.
  if (options.requireOriginalFonts && !isOriginal(assessment, fallback, options)) return undefined
  const ranges = fallback.unicodeRange === undefined ? undefined : parseUnicodeRange(fallback.unicodeRange)
  const font = await embedFontProgram(
    document,
    program,
    { fontFamily },
    fallback.embeddingAllowed === true,
    diagnostics,
  )
  recordEmphasis(font, assessOwnFace(program, run, fallback))
  // The key is absent rather than undefined when no range was given, which means that the font
  // serves any character.
  return { font, ...(ranges && { ranges }) }
}

async function ask(
  options: ExportFontOptions,
  run: FontRun & Pick<ExportTextRun, 'cssFontFamily'>,
  characters: string,
): Promise<FontResolution> {
  if (!options.fontResolver) throw new Error('No export font provider is configured.')
  const answer = await options.fontResolver.resolve({
    format: 'pdf',
    ...(options.documentId !== undefined && { documentId: options.documentId }),
    family: run.fontFamily,
    weight: run.fontWeight,
    style: run.fontStyle,
    purpose: 'export',
    characters,
    ...(run.cssFontFamily && { otherFamilies: splitFamilyList(run.cssFontFamily) }),
    ...(options.signal && { signal: options.signal }),
  })
  // The resolver may have answered despite the abort signal, so its answer is dropped here before
  // any bytes are loaded.
  throwIfFontResolutionAborted(options)
  return answer
}

/**
 * An exact match suffices, whatever the answer says about itself. Otherwise four things must come
 * together: the option allows synthesis, the answer says that the original style is unavailable,
 * it is neither missing nor substituted, and the face can be drawn as requested.
 */
function isOriginal(assessment: FaceAssessment, answer: FontResolution, options: ExportFontOptions): boolean {
  if (assessment.matches) return true
  const mayBeDrawn = options.allowOriginalFontSynthesis && answer.originalStyleUnavailable
  return Boolean(mayBeDrawn) && !answer.missing && !answer.substituted && assessment.canSynthesize
}

/** A font that stands in for another is drawn bold or slanted, too, where it has no such face: so does the page. */
const assessOwnFace = (program: Uint8Array, run: FontRun, { resolvedFamily }: FontResolution): FaceAssessment =>
  assessFontFace(program, { ...run, fontFamily: resolvedFamily ?? run.fontFamily })

/** Notes how the font must be drawn, and tells whether it must. */
function recordEmphasis(font: PDFFont, { simulateBold, simulateItalic }: FaceAssessment): boolean {
  if (!simulateBold && !simulateItalic) return false
  recordFont(font, { emphasis: { bold: simulateBold, italic: simulateItalic } })
  return true
}

function standardFontFor({ fontWeight, fontStyle }: FontRun): StandardFonts {
  // Weights from 600 up get the bold font, so 600 is bold here and 500 is not, while
  // assessFontFace simulates bold for 700 only.
  if (fontWeight >= 600) {
    return fontStyle === 'italic' ? StandardFonts.HelveticaBoldOblique : StandardFonts.HelveticaBold
  }
  return fontStyle === 'italic' ? StandardFonts.HelveticaOblique : StandardFonts.Helvetica
}

/**
 * Sets no severity, which makes the message one for the user.
 */
function warn(diagnostics: PdfFontDiagnostic[], fontFamily: string, message: string): void {
  diagnostics.push({ kind: 'font', fontFamily, message })
}

/** The bytes behind an answer; nothing for a font that only the device has. */
export async function loadExportFontBytes(
  { source }: FontResolution,
  signal?: AbortSignal,
): Promise<Uint8Array | undefined> {
  if (source === undefined) return undefined
  // Copies the bytes, so that later changes to the resolver's own buffer don't reach the export,
  // nor the other way round.
  if (source instanceof Uint8Array) return source.slice()
  if (source instanceof ArrayBuffer) return new Uint8Array(source.slice(0))
  if (source instanceof Blob) return new Uint8Array(await source.arrayBuffer())
  const text = source.trim()
  if (/^local\(/i.test(text)) return undefined
  // Takes the address out of a CSS source, with or without quotes, and ignores what follows the
  // bracket: url("a.woff2") format("woff2") gives a.woff2. A text in any other form is taken as
  // the address itself.
  const url = /^url\(\s*(["']?)([^]*?)\1\s*\)/i.exec(text)?.[2] ?? text
  const response = await fetch(url, signal ? { signal } : undefined)
  // fetch doesn't reject on an HTTP error status, so an error page would otherwise be read as a
  // font.
  if (!response.ok) throw new Error(`Unable to load export font: HTTP ${response.status}.`)
  return new Uint8Array(await response.arrayBuffer())
}

async function loadProgram(answer: FontResolution, signal?: AbortSignal): Promise<Uint8Array | undefined> {
  const bytes = await loadExportFontBytes(answer, signal)
  // Sources held in memory never look at the signal, so it is checked once more after loading.
  throwIfFontResolutionAborted({ signal })
  // The PostScript name matters only for a collection, where its absence is an error; a single
  // font passes unchanged.
  return bytes && selectCollectionFace(bytes, answer.postScriptName)
}

/**
 * A resolver that lets an export use the fonts which stand in for the document's own on screen. `alternates` gives
 * the other names of each family.
 */
export function createPreviewAlternateFontResolver(
  resolver: FontResolver,
  alternates: ReadonlyMap<string, readonly string[]>,
): OfficeFontResolver {
  // Each map entry is a name followed by a list of names. Flattening two levels puts both into one
  // set: A with the alternates B and C gives a, b and c.
  const names = new Set([...alternates].flat(2).map((name) => name.trim().toLowerCase()))
  const provider: FontResolver = {
    async resolve(request) {
      // Families outside the set go straight to the wrapped resolver; their bytes aren't checked
      // here, and their errors reach the caller as they are.
      if (!names.has(request.family.trim().toLowerCase())) return resolver.resolve(request)
      try {
        const answer = await resolver.resolve(request)
        // Without a source or with embedding denied there is nothing to check, and the caller
        // handles such an answer itself.
        if (answer.source === undefined || answer.embeddingAllowed === false) return answer
        const program = await loadProgram(answer, request.signal)
        if (!program) return answer
        checkEmbeddingPermission(program, request.family, answer.embeddingAllowed === true)
        const { matches, label } = assessFontFace(program, {
          fontFamily: request.family,
          fontWeight: request.weight ?? 400,
          fontStyle: request.style ?? 'normal',
        })
        // The source is now the single face, so loading it again won't search a collection.
        // Whether it counts as substituted follows from the bytes and replaces what the wrapped
        // resolver claimed.
        return {
          ...answer,
          source: program,
          resolvedFamily: matches ? request.family : label,
          substituted: !matches,
        }
      } catch (error) {
        throwIfFontResolutionAborted(request)
        if (isAbortError(error)) throw error
        // A font that can't be loaded or may not be embedded is reported as missing instead of
        // failing the request.
        return { requestedFamily: request.family, missing: true }
      }
    },
  }
  return new OfficeFontResolver({ provider, previewAlternates: alternates, allowExportAlternates: true })
}
