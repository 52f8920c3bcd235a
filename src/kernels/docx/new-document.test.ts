/*
 * Builds new documents with createNewDocument, has a WordKernel save them and opens the saved
 * bytes in the same kernel. The checks therefore see what survives the way through the package,
 * not just what the model held at first.
 */
import { expect, test } from 'vitest'
import { createNewDocument, isGridStyle, type WordTableStyle } from '@/word/model'
import { WordKernel } from './word-kernel'

test('a document that is begun in Chinese keeps its paper, font and language', () => {
  const kernel = new WordKernel()
  kernel.openModel(createNewDocument('通知', 'zh-CN'))
  kernel.open(kernel.save())
  const { sections, styles } = kernel.document
  // A4 is 210 mm wide, which is 793.7 pixels at 96 to the inch. With 0 digits, a difference below
  // 0.5 passes, so a width rounded to 794 does too.
  expect(sections[0]!.pageSize!.width).toBeCloseTo((210 * 96) / 25.4, 0)
  expect(styles.find(({ id }) => id === 'Normal')!.textFormat).toMatchObject({
    fontSlots: { eastAsia: '等线' },
    __eastAsianLanguage: 'zh-CN',
  })
})

test('others begin on the paper and in the East Asian language of their region', () => {
  const begun = (region: string) => {
    const kernel = new WordKernel()
    kernel.openModel(createNewDocument('Report', 'en', region))
    kernel.open(kernel.save())
    const { sections, styles } = kernel.document
    const { textFormat } = styles.find(({ id }) => id === 'Normal')!
    return [Math.round(sections[0]!.pageSize!.width), textFormat?.__eastAsianLanguage]
  }
  // 816 is 8.5 inches at 96 pixels each, the width of Letter paper; 794 is that of A4, rounded.
  expect(['en-US', 'de', 'ja'].map(begun)).toEqual([
    [816, undefined],
    [794, undefined],
    [794, 'ja-JP'],
  ])
})

test('tables of a new document have the same lines once it is opened again', () => {
  const kernel = new WordKernel()
  const document = createNewDocument('Report', 'en')
  kernel.openModel(document)
  kernel.open(kernel.save())
  const linesOf = (style: WordTableStyle) => {
    const outer = isGridStyle(style) ? style.cellCss : style.tableCss
    // A side without a line counts as an empty string, so a missing line equals only another
    // missing one.
    const sides = ['top', 'left', 'bottom', 'right'].map((side) => outer?.[`border-${side}`] ?? '')
    return [...sides, style.cellCss?.['border-bottom'] ?? '', style.cellCss?.['border-left'] ?? '']
  }
  const { tableStyles } = kernel.document
  expect(tableStyles.map(linesOf)).toEqual(document.tableStyles.map(linesOf))
})

test('a new document is written for the rules of layout by which it is shown', () => {
  const kernel = new WordKernel()
  const document = createNewDocument('Report', 'en')
  kernel.openModel(document)
  kernel.open(kernel.save())
  expect(kernel.document.settings.compatibilityMode).toBe(15)
  expect(document.settings.compatibilityMode).toBe(15)
})
