/** A text without the blanks around it, nor the invisible characters that come along from web pages. */
export const trimPasted = (text: string) => text.replace(/^[\s\p{Cf}]+|[\s\p{Cf}]+$/gu, '')

/** An e-mail address, which may have been copied as a link. */
export const pastedEmail = (text: string) => trimPasted(text).replace(/^mailto:([^?]*).*/i, '$1')
