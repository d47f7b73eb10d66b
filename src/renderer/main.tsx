import './styles/tokens.css';
import './styles/base.css';
import './styles/motion.css';
// Applies the theme before the first render.
import './preferences/preferences.ts';
import { createRoot } from 'react-dom/client';
import { App } from './app.tsx';

createRoot(document.getElementById('root')!).render(<App />);
