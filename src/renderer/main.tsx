import './styles/tokens.css';
import './styles/base.css';
// Gives the document its theme before anything is drawn.
import './preferences/preferences.ts';
import { createRoot } from 'react-dom/client';
import { App } from './app.tsx';

createRoot(document.getElementById('root')!).render(<App />);
