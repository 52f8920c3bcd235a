/*
 * Checks that saving is refused only for a fault that the opened file didn't have, and only for
 * names with an office ending. A package with badly nested XML serves as the broken file.
 */
import { expect, test } from 'vitest'
import { createOfficePackage } from '@/ooxml'
import { checkSavedPackage } from './saved-package'

const TYPE = 'application/vnd.openxmlformats-officedocument.wordprocessingml.document.main+xml'
const fileOf = (text: string) => new Blob([createOfficePackage({ path: 'word/document.xml', type: TYPE, text }, [])])

test('a file that other programs could not open is refused, unless it came so', async () => {
  const [sound, broken] = [fileOf('<a/>'), fileOf('<a><b></a>')]
  await checkSavedPackage(sound, 'a.docx', undefined)
  await checkSavedPackage(broken, 'a.txt', undefined)
  await checkSavedPackage(fileOf('<a><b></a>'), 'a.docx', broken)
  await expect(checkSavedPackage(broken, 'a.docx', sound)).rejects.toMatchObject({ code: 'UnsoundFile' })

  // An opened file that can't be read any more counts as none, so a sound save still passes.
  const deleted = Object.assign(new Blob(), { arrayBuffer: () => Promise.reject(new Error('Gone')) })
  await checkSavedPackage(sound, 'a.docx', deleted)
})
