import { inject, provide, readonly, ref } from 'vue'
import type { InjectionKey, Ref } from 'vue'

const shownKey: InjectionKey<Readonly<Ref<boolean>>> = Symbol('UiShownDocument')

/** For places with several documents, of which one is seen at a time. */
export const provideShownDocument = (isShown: Readonly<Ref<boolean>>): void => provide(shownKey, isShown)

const idKey: InjectionKey<string> = Symbol('UiDocumentId')

/** For such places: by this name a file that takes its time is known to be this document's, whichever is seen by then. */
export const provideDocumentId = (id: string): void => provide(idKey, id)

export const useDocumentId = (): string | undefined => inject(idKey, undefined)

/**
 * Whether people see the document that a component belongs to. Questions and notices that come by themselves lie over the
 * whole page: they wait for it, or else they would seem to mean another document.
 */
export const useShownDocument = (): Readonly<Ref<boolean>> => inject(shownKey, () => readonly(ref(true)), true)
