/** Started by Chrome for the extension: joins Chrome's native messaging to the app's socket, and ends with either. */
import { connect } from 'node:net'

const socket = connect(process.argv[2] ?? '')
process.stdin.pipe(socket).pipe(process.stdout)

socket.on('error', () => process.exit(1))
socket.on('close', () => process.exit(0))
process.stdin.on('end', () => socket.destroySoon())
process.stdout.on('error', () => process.exit(0))
