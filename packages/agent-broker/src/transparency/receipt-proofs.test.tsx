// The same tests in a real page, where Web Crypto is the browser's.
import './checkpoint.test.ts'
import './receipt-proofs.test.ts'
