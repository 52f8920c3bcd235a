import { expect, test } from 'vitest'
import { loadFormatsKernel } from '@/core/kernels'
import type { EpubBook } from './book'
import { searchEpubBook } from './search'

test('a search finds what comes next first, what stands before that in its chapter last', async () => {
  const page = '<html xmlns="http://www.w3.org/1999/xhtml"><body><p>fox, hare, fox</p></body></html>'
  const spine = [0, 1, 2].map((index) => ({ index, href: `${index}.xhtml`, mediaType: 'application/xhtml+xml' }))
  const book = { spine, readText: () => page } as unknown as EpubBook
  const found: string[] = []
  await loadFormatsKernel()
  for await (const { index, occurrence } of searchEpubBook(book, 'fox', {
    from: { index: 1, fraction: 0.5 },
    limit: 6,
  }))
    found.push(`${index}.${occurrence}`)
  expect(found).toEqual(['1.1', '2.0', '2.1', '0.0', '0.1', '1.0'])
})
