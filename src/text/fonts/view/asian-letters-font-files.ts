/*
 * Builds the slices of twelve Noto Sans families, one for each script served here. The JSON
 * imports give character ranges by subset name, the glob gives file addresses by path, and
 * `fontSlices` joins the two. Only the subset of the script itself is passed on, so other subsets
 * of these packages yield no slice and leave their characters to other fonts.
 */
import bengali from '@fontsource/noto-sans-bengali/unicode.json'
import devanagari from '@fontsource/noto-sans-devanagari/unicode.json'
import gujarati from '@fontsource/noto-sans-gujarati/unicode.json'
import gurmukhi from '@fontsource/noto-sans-gurmukhi/unicode.json'
import hebrew from '@fontsource/noto-sans-hebrew/unicode.json'
import kannada from '@fontsource/noto-sans-kannada/unicode.json'
import malayalam from '@fontsource/noto-sans-malayalam/unicode.json'
import myanmar from '@fontsource/noto-sans-myanmar/unicode.json'
import oriya from '@fontsource/noto-sans-oriya/unicode.json'
import tamil from '@fontsource/noto-sans-tamil/unicode.json'
import telugu from '@fontsource/noto-sans-telugu/unicode.json'
import thai from '@fontsource/noto-sans-thai/unicode.json'
import { fontSlices } from './font-slices'

const urls = import.meta.glob<string>(
  '/node_modules/@fontsource/noto-sans-{bengali,devanagari,gujarati,gurmukhi,hebrew,kannada,malayalam,myanmar,oriya,tamil,telugu,thai}/files/*-{400,700}-normal.woff',
  { eager: true, query: '?url&no-inline', import: 'default' },
)

/** Hebrew, Thai, Burmese and the scripts of India. Other letters come from the fonts that the text names. */
export const openFontSlices = fontSlices(
  [
    ['Noto Sans Bengali', 'noto-sans-bengali', { bengali: bengali.bengali }],
    ['Noto Sans Devanagari', 'noto-sans-devanagari', { devanagari: devanagari.devanagari }],
    ['Noto Sans Gujarati', 'noto-sans-gujarati', { gujarati: gujarati.gujarati }],
    ['Noto Sans Gurmukhi', 'noto-sans-gurmukhi', { gurmukhi: gurmukhi.gurmukhi }],
    ['Noto Sans Hebrew', 'noto-sans-hebrew', { hebrew: hebrew.hebrew }],
    ['Noto Sans Kannada', 'noto-sans-kannada', { kannada: kannada.kannada }],
    ['Noto Sans Malayalam', 'noto-sans-malayalam', { malayalam: malayalam.malayalam }],
    ['Noto Sans Myanmar', 'noto-sans-myanmar', { myanmar: myanmar.myanmar }],
    ['Noto Sans Oriya', 'noto-sans-oriya', { oriya: oriya.oriya }],
    ['Noto Sans Tamil', 'noto-sans-tamil', { tamil: tamil.tamil }],
    ['Noto Sans Telugu', 'noto-sans-telugu', { telugu: telugu.telugu }],
    ['Noto Sans Thai', 'noto-sans-thai', { thai: thai.thai }],
  ],
  urls,
)
