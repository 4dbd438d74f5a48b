/**
 * The process that tests run as "codex". It only relays its standard input and output to the stand-in in the test's
 * own process, on the port given first, after one line that says how it was started.
 */
import { connect } from 'node:net'

const [port, ...args] = process.argv.slice(2)
const socket = connect({ port: Number(port), host: '127.0.0.1', noDelay: true, allowHalfOpen: true })
socket.write(`${JSON.stringify({ pid: process.pid, args, cwd: process.cwd(), env: process.env })}\n`)
socket.pipe(process.stdout)
socket.on('end', () => process.stdout.write('', () => process.exit(process.stdin.readableEnded ? 0 : 1)))
socket.on('error', () => process.exit(1))
process.stdin.pipe(socket)
