/*
 * Turns the format of a run into CSS declarations. inlineRunStyle gathers what depends on the
 * format and its paragraph's base format, with helpers for family, lines, colour and effects.
 * scriptOffsetStyle stands apart, because it also needs the text itself. Most properties that a
 * format doesn't state stay undefined instead of being given a default.
 */
import { expandFontFamilyStack, quotedFamily } from '@/text/fonts'
import { colorCss, contrastingTextColor, type TextFormat, textGround } from '@/word/model'
import { kerningMode } from '../../layout'
import { automaticColorCss, type Declarations, isAutomaticColor, pt } from '../declarations'
import { textEffectStyle } from './text-effects'

const DASHED = /^(?:dash|dotDash|dotDotDash)/

/**
 * Many underline names come down to the few CSS styles: "dotDash" becomes dashed, "wave" wavy.
 * "single" and "thick" give undefined, which leaves the style to CSS.
 */
export function underlineStyleCss(underline: string | undefined): string | undefined {
  if (!underline || underline === 'none') return undefined
  if (underline === 'double') return 'double'
  if (underline.startsWith('dotted')) return 'dotted'
  if (underline.startsWith('wav')) return 'wavy'
  return DASHED.test(underline) ? 'dashed' : undefined
}

const isUnderlined = ({ underline }: TextFormat): boolean => !!underline && underline !== 'none'

/** Underline and lines through the text. */
export function decorationStyle(format: TextFormat): Declarations {
  const { strikethrough, doubleStrikethrough, underline, underlineColor } = format
  const lines = [isUnderlined(format) && 'underline', (strikethrough || doubleStrikethrough) && 'line-through']
  const drawn = lines.filter(Boolean).join(' ')
  if (!drawn) return {}
  // CSS has one style and one colour for all lines of an element. A wavy underline together with a
  // double line through the text is therefore drawn double for both, and the underline's colour
  // also applies to the line through.
  return {
    'text-decoration': drawn,
    'text-decoration-style': doubleStrikethrough ? 'double' : underlineStyleCss(underline),
    'text-decoration-color': isUnderlined(format) ? colorCss(underlineColor) : undefined,
    'text-decoration-thickness': /heavy|thick/i.test(underline ?? '') ? '0.12em' : undefined,
  }
}

export const familyStyle = (family: string | undefined): Declarations =>
  family
    ? {
        'font-family': expandFontFamilyStack(family),
        '--qrn-kit-export-font-family': quotedFamily(family),
      }
    : {}

/**
 * False is not the same as undefined: it writes 400, which undoes the bold of a paragraph, while
 * undefined writes nothing. Italic, capitals and small capitals follow the same rule below.
 */
const weight = (bold: boolean | undefined) => (bold === undefined ? undefined : bold ? '700' : '400')

/** The size of a run's letters; runs without one take the paragraph's. */
export const runFontSizeCss = ({ fontSizePt }: TextFormat): string =>
  fontSizePt ? pt(fontSizePt) : 'var(--qrn-kit-docx-word-run-font-size, 1em)'

/** Text without a colour can be read on the run's own ground, and on that of its paragraph. */
function runColorCss({ color, highlight, shading }: TextFormat, base: TextFormat): string | undefined {
  const isAutomatic = isAutomaticColor(color ?? base.color)
  // A stated colour wins. The contrast with the run's own highlight or shading counts only where
  // the colour in force is automatic or the paragraph has none, so a highlight doesn't displace a
  // colour that the paragraph states.
  if (color && !isAutomatic) return colorCss(color)
  const own = contrastingTextColor(textGround({ highlight, shading }))
  if (own && (isAutomatic || !base.color)) return own
  return isAutomaticColor(color) ? automaticColorCss : undefined
}

/** How a run looks that stands in a paragraph of the base format. */
export function inlineRunStyle(format: TextFormat, showsHidden = false, base: TextFormat = {}): Declarations {
  const { hidden, characterSpacingPt, italic, allCaps, smallCaps } = format
  // Compared below with what an empty run in the same paragraph would get, and written only where
  // the two differ.
  const kerning = kerningMode(format, base)
  // Order matters, as later entries replace earlier ones of the same name: the fill of a text
  // effect replaces the run's colour, and the dotted underline of shown hidden text replaces the
  // lines from decorationStyle.
  return {
    display: hidden && !showsHidden ? 'none' : undefined,
    ...familyStyle(format.fontFamily),
    'font-size': format.fontSizePt ? runFontSizeCss(format) : undefined,
    'letter-spacing': characterSpacingPt === undefined ? undefined : pt(characterSpacingPt),
    'font-weight': weight(format.bold),
    'font-style': italic === undefined ? undefined : italic ? 'italic' : 'normal',
    'text-transform': allCaps === undefined ? undefined : allCaps ? 'uppercase' : 'none',
    'font-kerning': kerning === kerningMode({}, base) ? undefined : kerning,
    ...decorationStyle(format),
    color: runColorCss(format, base),
    'background-color': textGround(format),
    ...textEffectStyle(format.effects),
    ...(hidden && showsHidden && { 'text-decoration': 'underline dotted' }),
    'font-variant': smallCaps === undefined ? undefined : smallCaps ? 'small-caps' : 'normal',
  }
}

/** Raises or lowers a run without making its line higher. */
export function scriptOffsetStyle(format: TextFormat, text: string): Declarations {
  const isScript = !!(format.superscript || format.subscript)
  const script = format.superscript ? '-0.5em' : format.subscript ? '0.25em' : undefined
  const raise = format.baselineOffsetPt ?? 0
  // A negative top moves text up, so the raise is subtracted. A superscript raised by 3 points
  // gives calc(-0.5em - 3pt), a raise of 3 alone gives -3pt, and a raise of -2 gives 2pt, which
  // lowers the run. Where both are set, superscript goes before subscript.
  const offset = raise ? (script ? `calc(${script} - ${raise}pt)` : `${-raise}pt`) : script
  return {
    position: offset && 'relative',
    top: offset,
    'line-height': isScript || (offset && !text.trim()) ? '0' : undefined,
  }
}
