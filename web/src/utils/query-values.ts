/** Reads a parameter of an address. Of a repeated one only the first value counts. */
import { asText } from './records'

/** The text as it stands; empty when the parameter is missing or has no value. */
export const queryText = (value: unknown) => asText(Array.isArray(value) ? value[0] : value)

export const firstQueryValue = (value: unknown) => queryText(value).trim()
