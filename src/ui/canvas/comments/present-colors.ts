import { type ComputedRef, inject, type InjectionKey, provide } from 'vue'

/** Names of those who work in a document now to the CSS colours of their carets. */
export type PresentColors = ReadonlyMap<string, string>

const key: InjectionKey<ComputedRef<PresentColors>> = Symbol('PresentColors')

/** For all comments below: people have the same colour there. */
export const providePresentColors = (colors: ComputedRef<PresentColors>): void => provide(key, colors)

export const usePresentColors = (): ComputedRef<PresentColors> | undefined => inject(key, undefined)
