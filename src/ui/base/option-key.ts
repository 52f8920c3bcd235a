/** Option writes signs such as @ and [, where the Alt key of other keyboards writes nothing. */
export const hasOptionKey = () => /Mac|iPhone|iPad/.test(navigator.platform)
