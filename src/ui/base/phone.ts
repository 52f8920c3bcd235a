import { computed, onMounted, ref } from 'vue'
import type { Ref } from 'vue'

const queries = new Map<string, Ref<boolean>>()

/** Whether a media query matches, from now on; one answer serves the whole page. */
export function useMediaQuery(query: string): Readonly<Ref<boolean>> {
  let matches = queries.get(query)
  if (!matches) {
    const list = window.matchMedia(query)
    const answer = ref(list.matches)
    list.addEventListener('change', () => (answer.value = list.matches))
    queries.set(query, (matches = answer))
  }
  return matches
}

/** Whether an element of the calling component stands in a layout that matches; false before it is mounted. */
export function useStandsIn(element: () => Element | null | undefined, layouts: string): Ref<boolean> {
  const inside = ref(false)
  onMounted(() => (inside.value = !!element()?.closest(layouts)))
  return inside
}

/** The application's phone layouts. */
export const phoneLayouts = '.android-app, .harmony-app.is-mobile-layout'

/** Whether a control is used on a phone: inside a phone layout, in a phone's browser, or on a small touch screen. */
export function usePhone(element: () => Element | null | undefined): Readonly<Ref<boolean>> {
  const small = useMediaQuery(
    '(pointer: coarse) and ((max-width: 760px) or (max-device-width: 500px) or (max-device-height: 500px))',
  )
  const inLayout = useStandsIn(element, phoneLayouts)
  return computed(() => small.value || inLayout.value || /Android|iPhone|iPad/i.test(navigator.userAgent))
}
