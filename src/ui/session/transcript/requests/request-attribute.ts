/** The attribute of a card that shows a waiting request. Its value is the request's id. */
export const requestAttribute = 'data-waiting-request'
