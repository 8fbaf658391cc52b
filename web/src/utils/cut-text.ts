/** At most `length` UTF-16 units. Half of an emoji is no valid text, so it goes too. */
export const cutText = (text: string, length: number) => text.slice(0, length).replace(/[\ud800-\udbff]$/, '')
