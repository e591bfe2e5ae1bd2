// biome-ignore lint/suspicious/noExplicitAny: answers have every shape.
export type CloudAnswer = any;

/** Sends "METHOD /path" and gives the JSON answer; a refusal throws its status and message. */
export type SendToCloud = (request: string, body?: unknown) => Promise<CloudAnswer>;

export const sender =
  (url: string, token?: string): SendToCloud =>
  async (request, body) => {
    const [method, path] = request.split(' ');
    const answer = await fetch(`${url}${path}`, {
      method,
      headers: { 'content-type': 'application/json', ...(token && { authorization: `Bearer ${token}` }) },
      body: body === undefined ? undefined : JSON.stringify(body),
    });
    const text = await answer.text();
    if (!answer.ok) throw new Error(`${answer.status}: ${text}`);
    return JSON.parse(text);
  };
