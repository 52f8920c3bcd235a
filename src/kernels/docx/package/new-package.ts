/*
 * Puts a Word package together from pieces of XML that the caller has already written.
 * createPackage wraps the pieces in their root elements, adds a theme if one is asked for, and
 * leaves the packing to createOfficePackage. The pieces go in as they stand, so they must be well
 * formed, have their text escaped and use only prefixes declared in NAMESPACES or by themselves.
 */
import { createOfficePackage, declaredPrefixes, type NewRelatedPart, writeTheme } from '@/ooxml'
import { NEW_THEME_COLORS } from '@/graphics/colour'
import { NEW_THEME_FONTS, type WordDocument } from '@/word/model'

const TYPES = 'application/vnd.openxmlformats-officedocument.wordprocessingml'

/** The namespaces that a part may need, with the newer ones marked as optional. */
export const NAMESPACES = `${declaredPrefixes('w r m wp a pic wps wpc w14 w15 mc')} mc:Ignorable="w14 w15"`

export interface NewPackageContent {
  /** What stands in the body, without the last section's properties. */
  readonly body?: string
  /**
   * The whole w:sectPr element, not just what is in it.
   */
  readonly section?: string
  /**
   * Like numbering and settings, only what stands inside the root element.
   */
  readonly styles?: string
  readonly numbering?: string
  readonly settings?: string
  /** Colours and fonts of the theme; the format's usual ones where none are given. */
  readonly theme?: Pick<WordDocument, 'themeColors' | 'themeFonts'>
  /**
   * Further parts, passed on unchanged after the built-in ones.
   */
  readonly parts?: readonly NewRelatedPart[]
}

/** The package of a new document. */
export function createPackage({
  body = '<w:p/>',
  section = '<w:sectPr/>',
  styles = '',
  numbering = '',
  settings = '',
  theme,
  parts = [],
}: NewPackageContent = {}): Uint8Array<ArrayBuffer> {
  // Styles, numbering and settings are written even when empty. A theme part exists only if
  // `theme` is given, though an empty object is enough to get one with the usual colours and
  // fonts.
  const related = [
    {
      path: 'word/styles.xml',
      kind: 'styles',
      type: `${TYPES}.styles+xml`,
      text: `<w:styles${NAMESPACES}>${styles}</w:styles>`,
    },
    {
      path: 'word/numbering.xml',
      kind: 'numbering',
      type: `${TYPES}.numbering+xml`,
      text: `<w:numbering${NAMESPACES}>${numbering}</w:numbering>`,
    },
    {
      path: 'word/settings.xml',
      kind: 'settings',
      type: `${TYPES}.settings+xml`,
      text: `<w:settings${NAMESPACES}>${settings}</w:settings>`,
    },
    ...(theme
      ? [
          {
            path: 'word/theme/theme1.xml',
            kind: 'theme',
            type: 'application/vnd.openxmlformats-officedocument.theme+xml',
            text: themeOf(theme),
          },
        ]
      : []),
    ...parts,
  ]
  // The section's properties come after the body's content, because the format wants those of the
  // last section at the end of w:body.
  const document = {
    path: 'word/document.xml',
    type: `${TYPES}.document.main+xml`,
    text: `<w:document${NAMESPACES}><w:body>${body}${section}</w:body></w:document>`,
  }
  return createOfficePackage(document, related)
}

function themeOf({ themeColors, themeFonts }: Pick<WordDocument, 'themeColors' | 'themeFonts'>): string {
  // The usual colours decide which slots are written: one that only the document has is left out,
  // and one that it lacks gets the usual colour. "#1A2B3C" becomes "1A2B3C", as a theme holds bare
  // digits.
  const colors = Object.entries(NEW_THEME_COLORS).map(([slot, color]) => [
    slot,
    (themeColors?.[slot] ?? color).replace('#', ''),
  ])
  return writeTheme(
    { name: 'Office Theme', colors: Object.fromEntries(colors) as Record<string, string> },
    {
      majorFont: { latinTypeface: themeFonts?.major ?? NEW_THEME_FONTS.major },
      minorFont: { latinTypeface: themeFonts?.minor ?? NEW_THEME_FONTS.minor },
    },
  )
}
