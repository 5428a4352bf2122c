/** On the card that asks the person something; its value is the request's id. */
export const requestAttribute = 'data-waiting-request'
