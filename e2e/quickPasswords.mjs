// Passwords take long on purpose, and journeys sign in hundreds of times. The server itself is as it always is.
import crypto from 'node:crypto'
import { syncBuiltinESMExports } from 'node:module'

const { scrypt } = crypto
crypto.scrypt = (password, salt, length, options, done) => scrypt(password, salt, length, { ...options, N: 2 }, done)
syncBuiltinESMExports()
