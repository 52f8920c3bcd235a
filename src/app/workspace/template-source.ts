import type { TemplateSource } from '../host/templates'

const endpoint = import.meta.env?.VITE_TEMPLATE_CATALOG as string | undefined

/** The catalog that the build names; nothing without one. */
export const templateSource: TemplateSource | undefined = endpoint
  ? { endpoint, formats: ['docx', 'xlsx', 'pptx'] }
  : undefined
