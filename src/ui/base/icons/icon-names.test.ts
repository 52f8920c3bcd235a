/*
 * Checks which icon a file format gets, and that the icons there from the start are the whole
 * table's own objects.
 */
import { expect, test } from 'vitest'
import * as drawings from './all-drawings'
import { coreIcons } from './core-icons'
import { fileFormatIconName } from './file-format-icon'

// In a plain object, a lookup of 'constructor' would find an inherited member.
test.each([
  [' .PNG ', 'file-png'],
  ['text/tab-separated-values', 'file-csv'],
  ['docx', 'file-word'],
  ['constructor', 'export-file'],
  ['application/zip', 'export-file'],
])('%s shows %s', (format, icon) => expect(fileFormatIconName(format)).toBe(icon))

test('an icon that is there from the start is the one of the whole table', () => {
  for (const [name, icon] of Object.entries(coreIcons)) {
    expect(drawings.uiIconRegistry[name as keyof typeof coreIcons], name).toBe(icon)
  }
})
