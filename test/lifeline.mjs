// An application must not outlive the tests that started it, however they ended. Then its input ends, too.
process.stdin.once('close', () => process.kill(process.pid, 'SIGTERM'))
process.stdin.resume()
process.stdin.unref()
