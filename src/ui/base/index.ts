export { EditorI18n, defineTexts, fill } from './i18n/editor-i18n'
export type { CatalogSet, EditorI18nOptions, MessageCatalog, MessageParameters } from './i18n/editor-i18n'
export { createEditorI18n, provideEditorI18n, provideEditorTexts, useEditorI18n } from './i18n/injection'
export type { EditorI18nHolder, EditorLocaleProps } from './i18n/injection'
export { default as UiEditorI18nScope } from './i18n/UiEditorI18nScope.vue'

export type { IconName } from './icons/icon-name'
export type { LayoutPreview, MenuItem, PreviewStyle } from './menu/menu-item'
