/*
 * Turns one section of the document model into its `w:sectPr` markup. A table pairs each
 * property's model value with the function that writes it, and `writeProperties` works through
 * that table for the section itself and again for the earlier state held in a tracked change.
 * Header and footer references and the change record have no table entry, so `writeSection` builds
 * them separately and hands them over as ready markup. Model lengths are in pixels and leave here
 * as twentieths of a point.
 */
import type { NoteSettings, WordSection } from '@/word/model'
import { childOf } from '../xml/element'
import { type SectionSourceRecord, writeReferences } from './header-footer'
import type { PartWriter } from './part-writer'
import {
  hex,
  type Property,
  type PropertyRules,
  tag,
  units,
  valueTag,
  writeAttributes,
  writeProperties,
} from './property-table'

/**
 * The format defines the children of `w:sectPr` as a fixed sequence, so this order matters. Some
 * names, such as `w:paperSrc`, have no entry in `properties` but still hold their place here.
 */
const ORDER =
  'w:headerReference w:footerReference w:footnotePr w:endnotePr w:type w:pgSz w:pgMar w:paperSrc w:pgBorders w:lnNumType w:pgNumType w:cols w:formProt w:vAlign w:noEndnote w:titlePg w:textDirection w:bidi w:rtlGutter w:docGrid w:printerSettings w:sectPrChange'.split(
    ' ',
  )

/** Pixels as twentieths of a point. */
const twips = (pixels: number | undefined) => units(pixels === undefined ? undefined : pixels * 0.75)

/**
 * The caller names the element because footnotes and endnotes share this shape. The settings
 * writer also calls it and strips the outer tag, so the result must stay either empty or one plain
 * element around its children.
 */
export function writeNoteSettings(name: string, settings: NoteSettings | undefined): string {
  if (!settings) return ''
  const { position, numberingFormat, numberingStart, numberingRestart } = settings
  const inner =
    valueTag('w:pos', position) +
    valueTag('w:numFmt', numberingFormat) +
    valueTag('w:numStart', numberingStart) +
    valueTag('w:numRestart', numberingRestart)
  // Settings that are present but hold nothing to write give no element at all, rather than an
  // empty pair of tags.
  return inner === '' ? '' : `<${name}>${inner}</${name}>`
}

const properties: readonly Property<WordSection>[] = [
  {
    names: ['w:footnotePr'],
    of: (section) => section.footnoteSettings,
    write: (section) => writeNoteSettings('w:footnotePr', section.footnoteSettings),
  },
  {
    names: ['w:endnotePr'],
    of: (section) => section.endnoteSettings,
    write: (section) => writeNoteSettings('w:endnotePr', section.endnoteSettings),
  },
  {
    names: ['w:type'],
    // A section without a type starts on the next page by the format's own default, so an absent
    // type and an explicit `nextPage` give the same value here.
    of: ({ sectionType, type }) => sectionType ?? type ?? 'nextPage',
    write: ({ sectionType, type }) => valueTag('w:type', sectionType ?? type),
  },
  {
    names: ['w:pgSz'],
    of: (section) => section.pageSize,
    // A section without a size gets 816 by 1056 pixels, which is 612 by 792 points, or US Letter.
    // Only landscape is named, since portrait is what the format assumes.
    write: ({ pageSize: { width, height, orientation } = { width: 816, height: 1056 } }) =>
      tag('w:pgSz', {
        'w:w': twips(width),
        'w:h': twips(height),
        'w:orient': orientation === 'landscape' ? 'landscape' : undefined,
      }),
  },
  {
    names: ['w:pgMar'],
    of: (section) => section.pageMargins,
    // The one-inch sides (96 pixels, 72 points, 1440 twentieths) apply only when the margins are
    // missing as a whole. Header, footer and gutter each have their own fallback, so margins that
    // lack just those still get 48, 48 and 0 pixels.
    write: ({
      pageMargins: { top, right, bottom, left, header, footer, gutter } = { top: 96, right: 96, bottom: 96, left: 96 },
    }) =>
      tag('w:pgMar', {
        'w:top': twips(top),
        'w:right': twips(right),
        'w:bottom': twips(bottom),
        'w:left': twips(left),
        'w:header': twips(header ?? 48),
        'w:footer': twips(footer ?? 48),
        'w:gutter': twips(gutter ?? 0),
      }),
  },
  {
    names: ['w:pgBorders'],
    of: (section) => section.pageBorder,
    write({ pageBorder }) {
      if (!pageBorder || pageBorder.preset === 'none') return ''
      // Border widths are counted in eighths of a point, so the fallback of 0.5 becomes 4. The
      // space is in points and, with `w:offsetFrom` set to page below, is measured from the edge
      // of the paper. All four sides share this one line.
      const line = {
        'w:val': 'single',
        'w:sz': Math.round((pageBorder.sizePt ?? 0.5) * 8),
        'w:space': 24,
        'w:color': hex(pageBorder.color) ?? 'auto',
      }
      const sides = ['w:top', 'w:left', 'w:bottom', 'w:right'].map((name) => tag(name, line))
      return `<w:pgBorders w:offsetFrom="page">${sides.join('')}</w:pgBorders>`
    },
  },
  {
    names: ['w:lnNumType'],
    of: (section) => section.lineNumbers,
    // `w:countBy` is always given, because line numbers are not shown when it is absent.
    write: ({ lineNumbers: lines }) =>
      lines
        ? tag('w:lnNumType', {
            'w:countBy': lines.countBy ?? 1,
            'w:start': lines.start,
            'w:distance': twips(lines.distance),
            'w:restart': lines.restart,
          })
        : '',
  },
  {
    names: ['w:pgNumType'],
    // Format and start are chosen separately, the footer's first. A footer with only a format and
    // a header with only a start of 5 therefore contribute one value each.
    of: ({ header, footer }) => [
      footer?.pageNumberFormat ?? header?.pageNumberFormat,
      footer?.pageNumberStart ?? header?.pageNumberStart,
    ],
    write: ({ header, footer }) =>
      tag('w:pgNumType', {
        'w:fmt': footer?.pageNumberFormat ?? header?.pageNumberFormat,
        'w:start': footer?.pageNumberStart ?? header?.pageNumberStart,
      }),
  },
  {
    names: ['w:cols'],
    of: ({ columnCount = 1, columnGap, columnTracks, columnSeparator }) => [
      columnCount,
      columnGap,
      columnTracks,
      columnSeparator,
    ],
    // Tracks describe columns of differing width. Each one becomes a `w:col` inside `w:cols`, and
    // `w:equalWidth` is then false so that readers take the widths from those children.
    write({ columnCount = 1, columnGap = 48, columnTracks, columnSeparator }) {
      const columns = (columnTracks ?? []).map(({ width, space }) =>
        tag('w:col', { 'w:w': twips(width), 'w:space': twips(space) }),
      )
      const start = tag('w:cols', {
        'w:num': columnCount > 1 ? columnCount : undefined,
        'w:sep': columnSeparator,
        'w:space': twips(columnGap),
        'w:equalWidth': columns.length > 0 ? false : undefined,
      })
      // This relies on `tag` returning a self-closing element: its last two characters are cut and
      // replaced by `>` to make room for the children. Without tracks the element stays as it is.
      return columns.length > 0 ? `${start.slice(0, -2)}>${columns.join('')}</w:cols>` : start
    },
  },
  {
    names: ['w:formProt'],
    of: (section) => section.isOpenInForms,
    // A value of 0 exempts this section when the document is protected for filling in forms.
    write: (section) => (section.isOpenInForms ? tag('w:formProt', { 'w:val': 0 }) : ''),
  },
  {
    names: ['w:noEndnote'],
    of: (section) => section.suppressEndnotes,
    write: (section) => (section.suppressEndnotes ? '<w:noEndnote/>' : ''),
  },
  {
    names: ['w:titlePg'],
    of: ({ header, footer }) => Boolean(header?.differentFirstPage ?? footer?.differentFirstPage),
    write: ({ header, footer }) => (header?.differentFirstPage || footer?.differentFirstPage ? '<w:titlePg/>' : ''),
  },
  {
    names: ['w:bidi'],
    of: (section) => section.rightToLeft,
    write: (section) => (section.rightToLeft ? '<w:bidi/>' : ''),
  },
  {
    names: ['w:textDirection'],
    of: (section) => section.textDirection,
    write: (section) => (section.textDirection ? tag('w:textDirection', { 'w:val': 'tbRl' }) : ''),
  },
  {
    names: ['w:docGrid'],
    of: (section) => section.docGridLinePitch,
    // Tests for undefined rather than falsiness, so a pitch of 0 is still written. A pitch of 24
    // pixels is 18 points and comes out as 360.
    write: ({ docGridLinePitch: pitch }) =>
      pitch === undefined ? '' : tag('w:docGrid', { 'w:type': 'lines', 'w:linePitch': twips(pitch) }),
  },
]

const rules: PropertyRules<WordSection> = {
  properties,
  order: ORDER,
  left: ['w:headerReference', 'w:footerReference', 'w:sectPrChange'],
}

/** A section's properties; `known` are those that it was read from. */
export function writeSection(
  part: PartWriter,
  section: WordSection,
  known: SectionSourceRecord | undefined,
  isFirst: boolean,
): string {
  const more = writeReferences(part, section, known, isFirst) + writeChange(part, section, known)
  // Attributes of the element that was read are carried over if their names start with `w`; others
  // are dropped. A section that was not read from a file has none.
  const attributes = Object.entries(known?.element.attributes ?? {}).filter(([name]) => name.startsWith('w'))
  const start = `<w:sectPr${writeAttributes(Object.fromEntries(attributes))}>`
  return `${start}${writeProperties(rules, section, known, more)}</w:sectPr>`
}

/**
 * Writes the record of a tracked change to the section's properties, with the earlier properties
 * nested inside it.
 */
function writeChange(part: PartWriter, { propertyRevision: change }: WordSection, known?: SectionSourceRecord): string {
  if (!change) return ''
  const old = known && childOf(known.element, 'w:sectPrChange')
  // A change with the id it was read with is copied straight from the source text, which also
  // keeps details the model does not hold. The id alone decides this.
  if (old && known.value.propertyRevision?.id === change.id) return known.source.slice(old.start, old.end)
  // The blank id only completes the section's shape. No source record and no extra markup are
  // passed, so the nested section gets neither references nor a change record of its own.
  const previous = writeProperties(rules, { id: '', ...change.previous }, undefined)
  // `part.change` has to return a start tag still lacking its closing bracket, which is added
  // here.
  return `${part.change('w:sectPrChange', change)}><w:sectPr>${previous}</w:sectPr></w:sectPrChange>`
}
