/*
 * Checks that localized heading styles take part in the heading order check through their level,
 * and not through their style id.
 */
import { expect, test } from 'vitest'
import { createBlankDocument, createParagraph } from '../index'
import { checkAccessibility } from './accessibility'

test('headings count by what their style is, whatever its language calls it', () => {
  const blank = createBlankDocument('')
  const german = [1, 3].map((level) => ({
    id: `berschrift${level}`,
    name: `heading ${level}`,
    outlineLevel: level - 1,
  }))
  const blocks = ['berschrift1', 'berschrift3', 'Heading1', 'Heading2'].map((styleId, index) => ({
    ...createParagraph(`p${index}`),
    styleId,
  }))
  const issues = checkAccessibility({ ...blank, styles: [...blank.styles, ...german], blocks })
  // The levels run 1, 3, 1, 2: only the step from 1 to 3 skips one.
  expect(issues.filter(({ rule }) => rule === 'heading-order')).toMatchObject([
    { nodeId: 'p1', suggestedHeadingLevel: 2 },
  ])
})
