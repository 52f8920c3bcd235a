/*
 * Pins how `mergeCellStyle` lays a patch over a style: nested parts such as borders, fonts and
 * protection merge, while fields that contradict the patch go.
 */
import { expect, test } from 'vitest'
import { type CellStyle, mergeCellStyle } from './cell-style'

// Each row holds a title, the style, the patch and the result. `toStrictEqual` tells a missing key
// from one set to undefined, so fields such as `fillSource` or `scheme` must really be gone. The
// rotation case shows the file form of downward angles, 90 plus the size of the angle: -45 becomes
// 135.
test.each<[string, CellStyle, CellStyle, CellStyle]>([
  [
    'a plain fill removes the pattern',
    { fill: '#000000', fillSource: { theme: 1 }, fillPattern: { type: 'gray125' }, indent: 1 },
    { fill: '#FF0000' },
    { fill: '#FF0000', indent: 1 },
  ],
  [
    'a font family leaves the theme’s slot',
    { font: { family: 'Aptos', size: 9, scheme: 'minor' } },
    { font: { family: 'Arial' } },
    { font: { family: 'Arial', size: 9 } },
  ],
  [
    'borders merge side by side',
    { borders: { top: { style: 'thin' }, left: { style: 'thin' } } },
    { borders: { top: { style: 'thick' } } },
    { borders: { top: { style: 'thick' }, left: { style: 'thin' } } },
  ],
  [
    'a pattern alone takes the place of a gradient',
    { fill: '#FF0000', fillGradient: { type: 'linear', stops: [{ position: 0, color: '#FF0000' }] } },
    { fillPattern: { type: 'darkGrid', foreground: '#00FF00' } },
    { fill: '#00FF00', fillPattern: { type: 'darkGrid', foreground: '#00FF00' } },
  ],
  [
    'the pattern "none" takes a fill away',
    { fill: '#FF0000', indent: 1 },
    { fillPattern: { type: 'none' } },
    { indent: 1 },
  ],
  ['a text that goes down is turned as files say it', {}, { textRotation: -45 }, { textRotation: 135 }],
  [
    'protection merges',
    { protection: { locked: false } },
    { protection: { hidden: true } },
    { protection: { locked: false, hidden: true } },
  ],
])('%s', (_, style, patch, merged) => expect(mergeCellStyle(style, patch)).toStrictEqual(merged))
