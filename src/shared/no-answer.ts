/** With this header the shell answers the page in place of a server that gave no answer. */
export const NO_ANSWER_HEADER = 'X-Tavro-No-Answer'
