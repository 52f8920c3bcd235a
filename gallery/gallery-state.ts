import { reactive, watch } from 'vue'

const address = new URLSearchParams(location.search)

/** What the address asks for, so that a view can be linked and photographed: `?page=menus&scheme=dark&locale=zh-CN`. */
export const gallery = reactive({
  page: address.get('page') ?? 'controls',
  scheme: address.get('scheme') ?? 'light dark',
  locale: address.get('locale') ?? 'en-US',
  /** Without the gallery's own bar, for pictures. */
  bare: address.has('bare'),
})

/** Keeps the address and the page itself in step with what is chosen. */
export function followGallery(): void {
  watch(
    gallery,
    ({ page, scheme, locale, bare }) => {
      document.documentElement.style.colorScheme = scheme
      document.documentElement.lang = locale
      const next = new URLSearchParams(location.search)
      for (const [name, value] of Object.entries({ page, scheme, locale })) next.set(name, value)
      if (bare) next.set('bare', '')
      history.replaceState(null, '', `?${next}`)
    },
    { immediate: true },
  )
}

/** A text of the gallery itself in the chosen language. */
export const say = (english: string, chinese: string) => (gallery.locale === 'zh-CN' ? chinese : english)
