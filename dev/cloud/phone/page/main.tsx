import { createRoot } from 'react-dom/client';
import { ACCOUNTS } from '../../accounts.ts';
import { PhoneApp } from './phone-app.tsx';
import { PhoneLink } from './phone-link.ts';
import './phone.css';

const query = new URLSearchParams(location.search);
const link = new PhoneLink(query.get('key') ?? '', query.get('uid') ?? ACCOUNTS[0].uid);
// Tests send the queries for which the page has no controls.
Object.assign(globalThis, { phoneLink: link });
createRoot(document.getElementById('root')!).render(<PhoneApp link={link} />);
