/**
 * A stand-in for the speech server. It insists on the real one's arguments and key, and hears the lines of
 * "replies.json" beside the model, one for each request: a text, or a status to fail with.
 */
import { ok } from 'node:assert'
import { appendFileSync, readFileSync, statSync } from 'node:fs'
import { createServer } from 'node:http'
import { join } from 'node:path'
import { json } from 'node:stream/consumers'

const expected =
  /^-m (\S+) --mmproj (\S+mmproj\S+) --host 127\.0\.0\.1 --port (\d+) --no-webui -np 1 -c 4096 --sleep-idle-seconds 300$/
const [, model = '', projector = '', port] = expected.exec(process.argv.slice(2).join(' ')) ?? []
const key = process.env.LLAMA_API_KEY ?? ''
ok(statSync(model).size > statSync(projector).size && /^[\da-f]{48}$/.test(key))

const replies: (string | number)[] = JSON.parse(readFileSync(join(model, '../replies.json'), 'utf8'))
let loaded = false

createServer((request, response) => {
  if (request.url === '/health') {
    response.writeHead(loaded ? 200 : 503).end()
    loaded = true
  } else if (!loaded || request.url !== '/v1/chat/completions' || request.headers.authorization !== `Bearer ${key}`) {
    response.writeHead(401).end()
  } else {
    void json(request).then((body) => {
      appendFileSync(join(model, '../requests.jsonl'), `${JSON.stringify({ pid: process.pid, key, body })}\n`)
      const content = replies.shift()
      response.writeHead(typeof content === 'number' ? content : 200)
      response.end(JSON.stringify({ choices: [{ message: { content } }] }))
    })
  }
}).listen(Number(port), '127.0.0.1')
