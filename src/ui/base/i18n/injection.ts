import { getCurrentInstance, getCurrentScope, hasInjectionContext, inject, provide, shallowRef, watch } from 'vue'
import type { InjectionKey, ShallowRef } from 'vue'
import { baseTexts } from './base-texts'
import { EditorI18n } from './editor-i18n'
import type { CatalogSet, EditorI18nOptions } from './editor-i18n'

/** Replace its value to change the locale: what reads it renders again. */
export type EditorI18nHolder = ShallowRef<EditorI18n>

const holderKey: InjectionKey<EditorI18nHolder> = Symbol('UiEditorI18n')

/** Strongest first: the given catalogs, the given overrides, the kit's own texts. */
export function createEditorI18n({ catalogs, ...options }: EditorI18nOptions = {}): EditorI18n {
  const i18n = new EditorI18n({ ...options, catalogs: baseTexts })
  i18n.registerCatalogs(catalogs, { override: true })
  return i18n
}

/** What a component provides reaches only those within it, but it speaks the same language itself. */
const ownHolders = new WeakMap<object, EditorI18nHolder>()

let pageHolder: EditorI18nHolder | undefined

/** The holder in force where no component provides one. */
function defaultHolder(): EditorI18nHolder {
  return (pageHolder ??= shallowRef(createEditorI18n()))
}

/**
 * The texts in force where the calling component stands, else the page's.
 *
 * A component outside this folder hands over the texts of its area, which are then known to whatever object
 * the holder carries; what an editor overrides stays overridden.
 */
export function useEditorI18n(texts?: CatalogSet): EditorI18nHolder {
  const own = ownHolders.get(getCurrentInstance() ?? {})
  const holder = own ?? (hasInjectionContext() ? inject(holderKey, defaultHolder, true) : defaultHolder())
  if (texts) {
    holder.value.registerCatalogs(texts)
    if (getCurrentScope()) watch(holder, (i18n) => i18n.registerCatalogs(texts), { flush: 'sync' })
  }
  return holder
}

export function provideEditorI18n(holder: EditorI18nHolder): void {
  const component = getCurrentInstance()
  if (component) ownHolders.set(component, holder)
  provide(holderKey, holder)
}

export interface EditorLocaleProps {
  locale?: string
  fallbackLocale?: string
  /** Replaces texts of the editor and of the kit. */
  i18nMessages?: CatalogSet
}

/**
 * For the root component of an editor: gives its subtree the editor's own texts. With a locale or messages of
 * its own the editor gets an object of its own, else its texts join those of its surroundings.
 */
export function provideEditorTexts(
  texts: CatalogSet | readonly CatalogSet[],
  props: Readonly<EditorLocaleProps> = {},
): EditorI18nHolder {
  const sets = [texts].flat() as readonly CatalogSet[]
  const inherited = useEditorI18n()
  const current = () => {
    const { locale, fallbackLocale, i18nMessages } = props
    if (locale || fallbackLocale || i18nMessages) {
      const own = createEditorI18n({
        locale: locale || inherited.value.locale,
        fallbackLocale: fallbackLocale || inherited.value.fallbackLocale,
      })
      for (const set of sets) own.registerCatalogs(set)
      own.registerCatalogs(i18nMessages, { override: true })
      return own
    }
    for (const set of sets) inherited.value.registerCatalogs(set)
    return inherited.value
  }
  const holder = shallowRef(current())
  watch(
    [inherited, () => props.locale, () => props.fallbackLocale, () => props.i18nMessages],
    () => (holder.value = current()),
    { flush: 'sync' },
  )
  provideEditorI18n(holder)
  return holder
}
