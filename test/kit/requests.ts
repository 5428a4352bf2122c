/** Asks a server for something, as a signed-in page would. Fails with the server's own words. */
export type PageRequest = <Answer>(path: string, body?: unknown) => Promise<Answer>

/** Uses the address that a server prints when it starts. What it answers outlives restarts on the same port. */
export async function signInAt(signInAddress: string): Promise<PageRequest> {
  const { origin, searchParams } = new URL(signInAddress)
  let token = ''
  const request: PageRequest = async <Answer>(path: string, body?: unknown) => {
    const response = await fetch(origin + path, {
      method: body === undefined ? 'GET' : 'POST',
      headers: { Authorization: `Bearer ${token}` },
      body: JSON.stringify(body),
    })
    const text = await response.text()
    if (!response.ok) throw new Error(`${path} was answered ${response.status}: ${text}`)
    return (text ? JSON.parse(text) : undefined) as Answer
  }
  const bootstrap = searchParams.get('bootstrap')
  ;({ token } = await request<{ token: string }>('/api/auth/exchange', { bootstrap }))
  return request
}
