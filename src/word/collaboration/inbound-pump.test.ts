/*
 * Feeds the pump from its own handler, so the wait must settle between slices without the queue
 * running empty.
 */
import { expect, test } from 'vitest'
import { InboundPump } from './inbound-pump'

test('whoever waits for a message goes on once it is handled, though others keep coming', async () => {
  const handled: number[] = []
  let isOver = false
  const pump: InboundPump<number> = new InboundPump(
    (message) => {
      // As long as a page may work at once.
      for (const end = performance.now() + 10; performance.now() < end;);
      handled.push(message)
      if (!isOver) pump.push(message + 1)
    },
    (error) => expect.unreachable(String(error)),
  )
  pump.push(1)
  await pump.until(() => handled.includes(3))
  isOver = true
  // Handling 3 had already queued 4, which waits for the next timer, so the pump is still busy.
  expect([handled, pump.isBusy]).toEqual([[1, 2, 3], true])
})
