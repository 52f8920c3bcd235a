import { afterEach, beforeEach, expect, vi } from 'vitest'
import { TestService } from '../../core/collaboration/service.fixture'

/** Somebody who types into a text that others type into as well. */
export interface Typist {
  readonly name: string
  text(): string
  /** Puts one letter in, at the place that is this person's. False when it was refused, and the person sees that. */
  type(letter: string): boolean | void
  /** Whether something typed is still on its way. */
  isBusy(): boolean
  /** Opens or closes the field. */
  toggle?(): void
  /** Shows the document as it is by now. */
  draw?(): void
  compose?(): void
  stopComposing?(): void
  /** Puts a letter in by a command. False when it was refused. */
  paste?(letter: string): boolean
}

interface Orders {
  readonly format: string
  readonly capabilities?: readonly string[]
  readonly count: number
  /** What the text begins with. */
  readonly begin: string
  /** The first types at the end, the second at the beginning. */
  join(service: TestService, name: string, isAtStart: boolean): Typist | Promise<Typist>
  cleanUp(): void
}

/** For the tests of a file that use the orders below: time stands still, and what a test leaves behind goes. */
export function standStill() {
  const cleanups: (() => void)[] = []
  const cleanUp = () => cleanups.splice(0).forEach((clean) => clean())
  beforeEach(() => void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date', 'performance'] }))
  afterEach(() => {
    cleanUp()
    vi.useRealTimers()
  })
  return { cleanups, cleanUp }
}

/** Lets everything go on that waits for no time. */
export async function turns(): Promise<void> {
  for (let turn = 0; turn < 25; turn++) await Promise.resolve()
}

/** All letters. Spaces may keep apart what two people wrote at one place. */
const sorted = (text: string) => [...text.replaceAll(/\s/g, '')].toSorted().join('')

/**
 * Two people type into one text while answers come late and mixed up, leases run out and connections break, each time in
 * another order. In the end both have all letters. Wants `standStill`.
 */
export async function typeInAllOrders({ format, capabilities, count, begin, join, cleanUp }: Orders): Promise<void> {
  for (let seed = 1; seed <= count; seed++) {
    let state = seed
    const roll = (below: number) => {
      state = (Math.imul(state, 1_103_515_245) + 12_345) >>> 0
      return Math.floor((state / 2 ** 32) * below)
    }
    const service = new TestService({
      format,
      ...(capabilities && { capabilities }),
      random: () => roll(2 ** 30) / 2 ** 30,
    })
    const typists = [await join(service, 'ann', false), await join(service, 'bob', true)]
    const people = typists.map((typist, index) => ({
      typist,
      left: [...(index === 1 ? '0123456789' : 'abcdefghij')],
      isAway: false,
    }))
    const breakOrMend = (one: (typeof people)[number]) => {
      const { name } = one.typist
      if (one.isAway) service.reconnect(name)
      else service.disconnect(name)
      one.isAway = !one.isAway
      if (one.isAway && roll(2)) service.expireLeases()
    }
    while (people.some(({ left }) => left.length)) {
      const one = people[roll(2)]!
      const { typist, left } = one
      const action = roll(36)
      if (action < 9 && left.length) left.splice(0, typist.type(left[0]!) === false ? 0 : 1)
      else if (action < 12) typist.compose?.()
      else if (action < 15 && left.length) left.splice(0, typist.paste?.(left[0]!) ? 1 : 0)
      else if (action < 16) typist.toggle?.()
      else if (action < 17) breakOrMend(one)
      else if (action < 22) service.step()
      else if (action < 28) vi.advanceTimersByTime(roll(800))
      else typist.draw?.()
      if (roll(2)) await turns()
    }
    for (const one of people) {
      if (one.isAway) breakOrMend(one)
      one.typist.stopComposing?.()
    }
    for (let round = 0; round < 10 || (round < 400 && people.some(({ typist }) => typist.isBusy())); round++) {
      // Who is at work where may have been told in the wrong order.
      if (round % 20 === 0) service.present('ann', {})
      while (service.step()) await turns()
      for (const { typist } of people) typist.draw?.()
      vi.advanceTimersByTime(200)
      await turns()
    }
    const [ann, bob] = people.map(({ typist }) => typist.text())
    expect([seed, sorted(ann!), bob]).toEqual([seed, sorted(`${begin}abcdefghij0123456789`), ann])
    cleanUp()
  }
}
