/** A link that leads somewhere from every document: to the web or to a mailbox. Nothing for places within a document. */
export const portableLink = (address: string | undefined): string | undefined =>
  address !== undefined && address.length <= 8192 && /^(?:https?:\/\/|mailto:)\S+$/i.test(address) ? address : undefined
