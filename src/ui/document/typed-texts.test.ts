/*
 * Runs typed texts against ports made of plain variables: setting `text` or `isTaken` plays what
 * others do to the document. Each `useTypedTexts` lives in an effect scope, whose stop clears the
 * timer that offers text again. Where a text has to wait for that timer, fake timers run it out.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { effectScope } from 'vue'
import { openTypedField, useTypedTexts } from './typed-texts'

/** A document of one title, in which nobody else works. */
function titled(text: string) {
  const scope = effectScope()
  onTestFinished(() => scope.stop())
  const ports = {
    sharing: () => undefined,
    isTaken: () => false,
    textAt: () => text,
    // Gives the text as the edit's name; anything but undefined counts as written.
    put: (_place: string, now: string) => (text = now),
  }
  return { typed: scope.run(() => useTypedTexts<string>(ports))!, shown: () => text }
}

test.each([
  ['the whole text', undefined, true],
  ['the words before the caret', 'The jetty', true],
  ['words elsewhere', 'The pier leans since the storm', false],
])('a text that is typed into is known to lose %s', (_, after, isTaken) => {
  const { typed, shown } = titled('The jetty')
  const field = 'The jetty leans since the storm'
  const flush = () => field !== shown() && typed.write('title', field)
  const leave = typed.follow({ place: 'title', base: shown(), text: () => field, flush })
  // This flushes the field first, so the letters before the caret are known: “ce the storm”, the
  // last twelve. “The pier leans since the storm” still has them, “The jetty” doesn't.
  expect(typed.isTakenAway(() => after)).toBe(isTaken)
  expect(shown()).toBe(field)
  leave()
  expect(typed.isTakenAway(() => undefined)).toBe(false)
  // Nothing was typed since, but the next letter belongs there.
  typed.follow({ place: 'title', base: shown(), text: shown, flush, hasCaret: true })
  // With a caret there, losing the place counts even without new letters.
  expect([undefined, field].map((later) => typed.isTakenAway(() => later))).toEqual([true, false])
})

test.each([
  ['NOTES', true],
  ['The pier', true],
  ['For all: T', false],
])('the first letter of a sentence is not taken for one of "%s"', (after, isTaken) => {
  const { typed } = titled('')
  // A lone “T” has no word going on at either side, so it is only found again where it stands
  // alone, as in “For all: T”.
  typed.follow({ place: 'title', base: '', text: () => 'T', flush: () => typed.write('title', 'T') })
  expect(typed.isTakenAway(() => after)).toBe(isTaken)
})

test('who begins to write in a word that somebody else is still writing leaves it whole, and stays together', () => {
  const scope = effectScope()
  onTestFinished(() => scope.stop())
  let [text, field, isTaken, count] = ['The bo', '', true, 0]
  const typed = scope.run(() =>
    useTypedTexts<string>({
      sharing: () => ({ isPreparing: false, tellRollbacks() {} }),
      isTaken: () => isTaken,
      textAt: () => text,
      put(_, now) {
        text = now
        return `edit ${++count}`
      },
    }),
  )!
  const title = openTypedField(typed, 'title', { read: () => field, show: (now) => (field = now) })
  field = 'The boNe'
  // The place is taken, so nothing is written and the field's base stays “The bo”, from which the
  // next attempt merges.
  title.write()
  text = 'The boat'
  isTaken = false
  // No edit of this person's is known here yet, so “Ne” begins behind the finished word, with a
  // space, instead of splitting it.
  title.write()
  title.follow()
  expect([text, field]).toEqual(['The boat Ne', 'The boat Ne'])
  field += 'w'
  text += '!'
  title.write()
  // The edit before ended in “ Ne”, which is what stands before the “w”: it joins its own word.
  expect(text).toBe('The boat New!')
  // Several edits that were on their way were taken out again, because somebody else wrote there first.
  field = text = 'The boat New'
  title.follow()
  for (const letter of 'er') {
    field += letter
    title.write()
  }
  text = 'The boat New and old'
  // Taking back the “e” hands it to the later edit, which then goes from “New” to “Newer”. Taking
  // back that one sets the field's base to “New”, so “er” counts as typed again.
  for (const id of [count - 1, count]) typed.takeBack(`edit ${id}`)
  title.follow()
  title.write()
  expect(text).toBe('The boat Newer and old')
  title.leave()
})

test('words are told whose place somebody else has deleted', () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const told: string[] = []
  const scope = effectScope()
  onTestFinished(() => scope.stop())
  const typed = scope.run(() =>
    useTypedTexts<string>({
      sharing: () => ({ isPreparing: false, tellRollbacks() {} }),
      isTaken: () => false,
      textAt: () => undefined,
      put: () => undefined,
      onGone: ({ to }) => told.push(to),
    }),
  )!
  const letters = ['The ', 'The p', 'The pi', 'The pier']
  // Each step starts from the text of the one before; as all are for one place, they are merged
  // and told once.
  typed.keep(letters.slice(1).map((to, index) => ({ place: 'title', from: letters[index]!, to })))
  vi.runAllTimers()
  expect([told, typed.isWaiting.value]).toEqual([['The pier'], false])
})

test('what others kept out for a while is one step with what was typed before', () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  let [text, isTaken] = ['', false]
  const steps: unknown[] = []
  const scope = effectScope()
  onTestFinished(() => scope.stop())
  const typed = scope.run(() =>
    useTypedTexts<string>({
      sharing: () => ({ isPreparing: false, tellRollbacks() {} }),
      isTaken: () => isTaken,
      textAt: () => text,
      // A count that stays the same means that no other step came between, which lets the late
      // text continue the first.
      ownSteps: () => 1,
      put(_place, now, options) {
        steps.push([now, options?.continuesStep === true])
        return (text = now)
      },
    }),
  )!
  let letters = 'The pier'
  // The document is still empty on opening, and showing that would wipe out the letters already
  // there.
  const field = openTypedField(typed, 'title', { read: () => letters, show: (now) => (letters = now || letters) })
  field.write()
  isTaken = true
  letters = 'The pier leans'
  // What couldn't be written moves from the field to the waiting texts, and the step stays open
  // for it.
  field.leave()
  isTaken = false
  vi.runAllTimers()
  expect(steps).toEqual([
    ['The pier', false],
    ['The pier leans', true],
  ])
})
