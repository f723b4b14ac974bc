// The same tests in a real page, where the core module fetches its files and Web Crypto is the browser's.
import './key-adapter.test.ts'
