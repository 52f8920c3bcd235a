/*
 * Checks how typed text is broken to a width, joined again and searched for the letter under a
 * press, with fonts measured by a real browser.
 */
import { expect, test } from 'vitest'
import { lineInsets } from './painter'
import { breakLines, joinLines, letterAt, textSize } from './text-lines'

/**
 * At size 20 a line is 27 points high, so the first covers y from 50 to 77 and the second begins
 * there.
 */
const text = (words: string) => ({ x: 100, y: 50, size: 20, text: words })

test.each([
  ['Short', 200, 'Short'],
  ['We count the seconds throughout', 240, 'We count the seconds \nthroughout'],
  ['Kept\n  as it   was ', 200, 'Kept\n  as it   was '],
  ['Incomprehensibilities stay whole', 60, 'Incomprehensibilities \nstay \nwhole'],
  ['A board has room for everything that is typed', Infinity, 'A board has room for everything that is typed'],
])('%j has room for its lines', (words, room, lines) => {
  expect(breakLines(text(words), room)).toBe(lines)
})

test.each([
  ['We count the seconds throughout the whole night', 240],
  ['Milk \nBread \nSomething sweet', 400],
  ['A heading\nand below it words that go on', 200],
])('only the breaks that the room made are taken out again: %j', (words, room) => {
  const broken = breakLines(text(words), room)
  // Blanks before typed breaks are dropped by breakLines, so they are not expected back.
  expect(joinLines(text(broken))).toBe(words.replaceAll(' \n', '\n'))
})

// The break counts as a letter: the second line starts at 6 and ends at 12.
test.each([
  ['the beginning', 90, 40, 0],
  ['the end of the first line', 400, 60, 5],
  ['the second line', 101, 85, 6],
  ['behind everything', 400, 300, 12],
])('a press at %s finds its letter', (_, x, y, letter) => {
  expect(letterAt(text('First\nsecond'), { x, y })).toBe(letter)
})

test('Arabic lines of a text begin at its right edge, where a press finds their first letter', () => {
  const arabic = text('المحاضرة الأولى عن الميناء\nانظر')
  const insets = lineInsets(arabic.text, (piece) => 10 * piece.length)
  // The lines have 26 and 4 characters, and 260 - 40 is 220.
  expect(insets).toEqual([0, 220])
  const { width } = textSize(arabic)
  expect(letterAt(arabic, { x: 100 + width, y: 85 })).toBe(27)
  expect(letterAt(arabic, { x: 100, y: 85 })).toBe(31)
})
