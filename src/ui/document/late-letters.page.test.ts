/*
 * Types real keys after a field has lost its text, and checks where the letters end up. Either
 * they are told together with what the field held, or, once the scope has stopped, they reach the
 * input that has the focus.
 */
import { expect, onTestFinished, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { effectScope } from 'vue'
import { openTypedField, useTypedTexts } from './typed-texts'

test('letters that are still typed when somebody else deletes their place are told with the rest', async () => {
  let text: string | undefined = 'Pier'
  const told: string[] = []
  const scope = effectScope()
  onTestFinished(() => scope.stop())
  const typed = scope.run(() =>
    useTypedTexts<string>({
      sharing: () => ({ isPreparing: false, tellRollbacks() {} }),
      isTaken: () => text === undefined,
      textAt: () => text,
      put: (_place, now) => (text = now),
      onGone: ({ to }) => told.push(to),
    }),
  )!
  let letters = 'Pier'
  const field = openTypedField(typed, 'title', { read: () => letters, show: (now) => (letters = now) })
  letters = 'The Pier'
  field.write()
  letters = 'The old Pier'
  text = undefined
  field.leave()
  await userEvent.keyboard('est')
  // 'est' goes in after 'The old ', where the typing stood, and not at the end. With no other key
  // or click, it is told only after the pause, hence the poll.
  await expect.poll(() => told).toEqual(['The old estPier'])
})

test.each(['before', 'after'])(
  'letters typed once a shared document was closed %s its field are for what is open then',
  async (order) => {
    const scope = effectScope()
    let text: string | undefined = 'Pier'
    const typed = scope.run(() =>
      useTypedTexts<string>({
        sharing: () => ({ isPreparing: false, tellRollbacks() {} }),
        isTaken: () => false,
        textAt: () => text,
        put: (_place, now) => (text = now),
      }),
    )!
    let letters = 'Pier'
    const field = openTypedField(typed, 'title', { read: () => letters, show: (now) => (letters = now) })
    letters = 'Piers'
    field.write()
    text = undefined
    const steps = [() => scope.stop(), () => field.leave()]
    // 'before' stops the scope first, 'after' leaves the field first.
    for (const step of order === 'before' ? steps : steps.toReversed()) step()
    const next = document.body.appendChild(document.createElement('input'))
    onTestFinished(() => next.remove())
    next.focus()
    // A listener of `collectLateLetters` that is still on the window would cancel these keys, and
    // the input would stay empty.
    await userEvent.keyboard('Sail')
    expect(next.value).toBe('Sail')
  },
)
