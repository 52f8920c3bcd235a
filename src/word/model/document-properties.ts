const OWN = 'custom:'

/** The key of a property that people have added, for a name that a built-in one has too. */
export const ownPropertyKey = (name: string): string => OWN + name

/** The name of a property as the file and its fields know it. */
export const documentPropertyName = (key: string): string => (key.startsWith(OWN) ? key.slice(OWN.length) : key)
