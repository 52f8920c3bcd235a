/*
 * Draws the file icon of each document format as an inline SVG. One table gives a format its hue
 * and its path; the hue is turned into a CSS variable that colours the stroke. Formats may share a
 * drawing and differ in colour only, as `docx` and `text` do.
 */
import { type FunctionalComponent, h } from 'vue'
import { fileTypeDrawings } from '@/ui/base'
import type { AppFormat } from '../workspace/formats/format-table'

type Hue = 'word' | 'spreadsheet' | 'presentation' | 'diagram' | 'text' | 'pdf' | 'notebook' | 'image' | 'book'

/**
 * The document drawing up to its subpath at `M8 13`, to which `notes` and `epub` add marks of
 * their own. The marker has to occur in the drawing: `indexOf` would otherwise give -1, and
 * `slice` would take off just the last character.
 */
const sheet = fileTypeDrawings.document.slice(0, fileTypeDrawings.document.indexOf('M8 13'))

/**
 * A format added to `AppFormat` doesn't compile until it has a row here.
 */
const kinds: Readonly<Record<AppFormat, readonly [hue: Hue, path: string]>> = {
  docx: ['word', fileTypeDrawings.document],
  xlsx: ['spreadsheet', fileTypeDrawings.spreadsheet],
  jmp: ['spreadsheet', fileTypeDrawings.spreadsheet],
  pptx: ['presentation', fileTypeDrawings.presentation],
  vsdx: ['diagram', fileTypeDrawings.diagram],
  markdown: ['text', fileTypeDrawings.markdown],
  text: ['text', fileTypeDrawings.document],
  pdf: ['pdf', fileTypeDrawings.pdf],
  ofd: ['pdf', fileTypeDrawings.pdf],
  notes: ['notebook', `${sheet}M7.5 17.5c1-3.5 2-5 2.7-4.8s-1 4.3 0 4.3 1.7-2.6 2.5-2.5-.2 2.3.6 2.3 1.5-.8 3.2-1.3`],
  image: ['image', fileTypeDrawings.image],
  epub: [
    'book',
    `${sheet}M12 13.2v5.3M12 13.2c-1.2-.9-2.6-1.2-4.5-1.2v5.3c1.9 0 3.3.3 4.5 1.2 1.2-.9 2.6-1.2 4.5-1.2V12c-1.9 0-3.3.3-4.5 1.2`,
  ],
}

/** The colour of the editor that a kind of document opens in. */
export const hueOf = (format: AppFormat) => `var(--qrn-kit-ui-editor-${kinds[format][0]})`

/** A sheet with the mark of its kind, in its editor's colour. */
export const FormatIcon: FunctionalComponent<{ format: AppFormat; size?: number }> = ({ format, size = 20 }) =>
  h(
    'svg',
    {
      viewBox: '0 0 24 24',
      width: size,
      height: size,
      fill: 'none',
      stroke: hueOf(format),
      'stroke-width': 1.5,
      'stroke-linecap': 'round',
      'stroke-linejoin': 'round',
      'aria-hidden': 'true',
      'data-format': format,
      style: 'flex: none',
    },
    [h('path', { d: kinds[format][1] })],
  )
FormatIcon.props = ['format', 'size']
