import { type Component, defineAsyncComponent, type FunctionalComponent, h, onScopeDispose, ref } from 'vue'

type Loaded<Part extends Component> = Part | { readonly default: Part }

/** Devices don't notice every line that fails: how long to wait before trying it again, in milliseconds. */
const FIRST_PAUSE = 3000
const LONGEST_PAUSE = 60_000

/** Each fetches the code of a part that may not be on the device yet. */
const notFetched = new Set<() => Promise<unknown>>()

/**
 * Fetches what hasn't been drawn yet, one part after another while the page has nothing else to do, so that it is there
 * without a connection, too. What fails is left to the next call, and to its drawing.
 */
export async function fetchPartsAhead(idle: () => Promise<unknown>): Promise<void> {
  // Parts bring further ones, which come at the end.
  for (const fetch of notFetched) {
    await idle()
    try {
      await fetch()
      notFetched.delete(fetch)
    } catch {
      // It stays in the list.
    }
  }
}

/** Gives `load` back, and lets what it loads be fetched ahead. */
export function fetchedAhead<Load extends () => Promise<unknown>>(load: Load): Load {
  notFetched.add(load)
  // What a component loads goes with it.
  onScopeDispose(() => notFetched.delete(load), true)
  return load
}

let coming = 0
/** Whether the code of something that is drawn is still on its way. */
export const isPartComing = (): boolean => coming > 0

/**
 * A component whose code is loaded when it is first drawn. What couldn't be fetched without a connection is fetched
 * again, and drawn if it is still wanted, as soon as there is one: by `fetchAgain`, where `load` does more than that.
 * Gives no template refs.
 */
export function lazyPart<Part extends Component>(
  load: () => Promise<Loaded<Part>>,
  fetchAgain: () => Promise<unknown> = load,
): Part {
  fetchedAhead(fetchAgain)
  const attempt = ref(0)
  const Loading = defineAsyncComponent(async () => {
    coming++
    try {
      return (await load()) as Component
    } catch (error) {
      void connectionFor(fetchAgain).then(() => attempt.value++)
      throw error
    } finally {
      coming--
    }
  })
  const part: FunctionalComponent = (_, { attrs, slots }) => h(Loading, { ...attrs, key: attempt.value }, slots)
  part.inheritAttrs = false
  return part as unknown as Part
}

/** Resolves once `fetch` succeeds. Its failures are known by then, and not told again. */
async function connectionFor(fetch: () => Promise<unknown>): Promise<void> {
  for (let pause = FIRST_PAUSE; ; pause = Math.min(2 * pause, LONGEST_PAUSE)) {
    await pauseOrConnection(pause)
    try {
      return void (await fetch())
    } catch {
      // The next attempt comes later.
    }
  }
}

function pauseOrConnection(pause: number): Promise<void> {
  return new Promise((resolve) => {
    const end = () => {
      clearTimeout(timer)
      globalThis.removeEventListener?.('online', end)
      resolve()
    }
    const timer = setTimeout(end, pause)
    globalThis.addEventListener?.('online', end)
  })
}
