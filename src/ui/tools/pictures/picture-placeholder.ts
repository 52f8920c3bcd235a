const placeholder =
  '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 1 1" preserveAspectRatio="none"><rect width="1" height="1" fill="#e5e7eb"/></svg>'

/** Shown where the bytes of a picture are not at hand: a grey area that fills any frame. */
export const PICTURE_PLACEHOLDER_DATA_URL = `data:image/svg+xml,${encodeURIComponent(placeholder)}`
