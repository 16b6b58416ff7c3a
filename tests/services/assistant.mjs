// A language-model server with two models that know nothing, but can tell what they were asked.

import { Refusal } from './refusal.mjs';

const models = ['phi3:mini', 'gemma3:4b'];

export function answerAssistant(state, { method, path, body }) {
  if (method === 'GET' && path === '/api/tags') return { models: models.map((name) => ({ name, size: 1 })) };
  if (method !== 'POST' || path !== '/api/chat') throw new Refusal(404, { error: 'not found' });
  const { model, stream, messages } = JSON.parse(body);
  if (!models.includes(model) || stream !== false) throw new Refusal(400, { error: 'no such model' });
  const { content, images = [] } = messages.at(-1);
  const seen = images.map((image) => ` about a picture of ${Buffer.from(image, 'base64').length} bytes`).join('');
  return { model, done: true, message: { role: 'assistant', content: `\n You asked${seen}: ${content}\n` } };
}
