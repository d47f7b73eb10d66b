/*
 * Builds pages around released component libraries, as strings of library tags, markup and an
 * inline script. The sample data is made once when the module loads, then pasted as source text
 * into the pages that need it, so a browser works on its own copy and a reload restores the
 * starting state. Library files are requested by relative address, which leads back to the
 * "libraries/" route of the same service.
 */
import type { WebPage } from './pages.ts';

// Pages as people's systems have them, made with released web libraries. What a person enters ends up in <output>.

const CITIES = [
  ['110000', '北京市'],
  ['310000', '上海市'],
  ['440300', '深圳市'],
  ['330100', '杭州市'],
];
/**
 * The names value, label and children are what the cascaders of both Ant Design and Element Plus
 * read by default, so the pages pass this array on as it is. The pairs in CITIES have to be mapped
 * or destructured first.
 */
const REGIONS = [
  {
    value: 'east',
    label: '华东',
    children: [
      { value: 'sh', label: '上海' },
      { value: 'hz', label: '杭州' },
    ],
  },
  {
    value: 'south',
    label: '华南',
    children: [
      { value: 'sz', label: '深圳' },
      { value: 'gz', label: '广州' },
    ],
  },
];
/**
 * The formulas give the same rows on every start. Index 3, for example, gets id 4, the first
 * department (3 % 3 = 0) and the amount 1000 + (1131 % 900) = 1231. Amounts stay between 1000 and
 * 1899. Names repeat after ten rows, so only the id identifies a person.
 */
const PEOPLE = Array.from({ length: 23 }, (_, index) => ({
  id: index + 1,
  name: `${'赵钱孙李周吴郑王冯陈'[index % 10]}${'伟芳娜敏静'[index % 5]}`,
  department: ['销售部', '财务部', '研发部'][index % 3],
  amount: 1000 + ((index * 377) % 900),
}));
/**
 * JSON is also valid JavaScript, so the text can stand directly in a script element as one const
 * statement. It must come before the code that uses it, and that code cannot declare the three
 * names again. The data must not contain a closing script tag, which would end the element early.
 */
const DATA = `const CITIES = ${JSON.stringify(CITIES)}, REGIONS = ${JSON.stringify(REGIONS)}, PEOPLE = ${JSON.stringify(PEOPLE)};`;

/**
 * Plain script tags run in document order, so the order of these calls in a body is the load
 * order. The relative address works because page names contain no slash: one would move the base
 * folder.
 */
const script = (file: string) => `<script src="libraries/${file}"></script>`;
/**
 * The first part of the path names the package, which must be listed in PACKAGES of libraries.ts.
 * Other packages are answered with 404.
 */
const style = (file: string) => `<link rel="stylesheet" href="libraries/${file}">`;

/**
 * The keys are the last part of the page address. web-service.ts spreads this record after
 * WEB_PAGES, so a key used in both would show the page from here.
 */
export const LIBRARY_PAGES: Record<string, WebPage> = {
  antd: {
    title: '出差申请（Ant Design）',
    // react.js comes before antd because antd's release reads the globals React, ReactDOM and
    // dayjs. Ant Design calls submit only when the required name, city and date are filled in. The
    // picker yields a dayjs object, so it is formatted first, and the later date member replaces
    // the one spread from values. The switch needs valuePropName because it takes its state as
    // "checked". Choosing 华东 and then 上海 yields the region ["east","sh"].
    body: () => `${style('antd/dist/reset.css')}${script('react.js')}${script('antd/dist/antd-with-locales.min.js')}
      <div id="app" style="max-width: 640px"></div><output></output>
      <script>${DATA}
      const { Button, Cascader, Checkbox, ConfigProvider, DatePicker, Form, Input, InputNumber, Radio, Select, Switch } = antd;
      const h = React.createElement;
      const item = (label, name, control, extra) => h(Form.Item, { label, name, key: name, ...extra }, control);
      const submit = (values) => {
        const date = values.date?.format('YYYY-MM-DD');
        document.querySelector('output').textContent = '提交成功：' + JSON.stringify({ ...values, date });
      };
      ReactDOM.createRoot(document.querySelector('#app')).render(h(ConfigProvider, { locale: antd.locales.zh_CN }, h(Form, { layout: 'vertical', onFinish: submit }, [
        item('申请人', 'name', h(Input), { rules: [{ required: true, message: '请填写申请人' }] }),
        item('城市', 'city', h(Select, { options: CITIES.map(([value, label]) => ({ value, label })) }),
          { rules: [{ required: true, message: '请选择城市' }] }),
        item('大区', 'region', h(Cascader, { options: REGIONS })),
        item('出发日期', 'date', h(DatePicker), { rules: [{ required: true, message: '请选择日期' }] }),
        item('天数', 'days', h(InputNumber, { min: 1, max: 30 })),
        item('交通', 'transport', h(Radio.Group, { options: ['飞机', '高铁'] })),
        item('需要', 'needs', h(Checkbox.Group, { options: ['住宿', '借款'] })),
        item('加急', 'urgent', h(Switch), { valuePropName: 'checked' }),
        h(Button, { key: 'submit', type: 'primary', htmlType: 'submit' }, '提交申请'),
      ])));</script>`,
  },
  'antd-table': {
    title: '报销单（Ant Design）',
    // The edited state is both the draft and the dialog's open flag. Typing replaces it with a
    // changed copy, so the table keeps its old row until save swaps in the draft by id, and
    // cancelling just drops it. The amount is turned back into a number because the sorter
    // subtracts amounts. With 8 rows a page, the 23 people fill three pages.
    body: () => `${style('antd/dist/reset.css')}${script('react.js')}${script('antd/dist/antd-with-locales.min.js')}
      <div id="app"></div>
      <script>${DATA}
      const { ConfigProvider, Input, Modal, Table } = antd;
      const h = React.createElement;
      function App() {
        const [people, setPeople] = React.useState(PEOPLE);
        const [edited, setEdited] = React.useState();
        const save = () => {
          setPeople(people.map((person) => (person.id === edited.id ? edited : person)));
          setEdited(undefined);
        };
        const columns = [
          { title: '姓名', dataIndex: 'name' }, { title: '部门', dataIndex: 'department' },
          { title: '金额', dataIndex: 'amount', sorter: (a, b) => a.amount - b.amount },
          { title: '操作', render: (_, person) => h('a', { onClick: () => setEdited(person) }, '编辑') },
        ];
        return [
          h(Table, { key: 'table', rowKey: 'id', columns, dataSource: people, pagination: { pageSize: 8 } }),
          h(Modal, { key: 'dialog', title: '编辑报销单', open: Boolean(edited), onOk: save, onCancel: () => setEdited(undefined) },
            h(Input, { 'aria-label': '金额', value: edited?.amount,
              onChange: ({ target }) => setEdited({ ...edited, amount: Number(target.value) }) })),
        ];
      }
      ReactDOM.createRoot(document.querySelector('#app')).render(h(ConfigProvider, { locale: antd.locales.zh_CN }, h(App)));</script>`,
  },
  element: {
    title: '活动登记（Element Plus）',
    // Vue loads first because Element Plus's release expects it as a global, and the locale script
    // defines ElementPlusLocaleZhCn. The markup in the page is the template, so the browser's HTML
    // parser reads it before Vue does, and component tags need explicit closing tags. Templates
    // see only instance members, which is why data returns CITIES and REGIONS too. The result is a
    // snapshot taken at the click and does not follow later edits.
    body: () => `${style('element-plus/dist/index.css')}${script('vue/dist/vue.global.prod.js')}${script('element-plus/dist/index.full.min.js')}${script('element-plus/dist/locale/zh-cn.min.js')}
      <div id="app" style="max-width: 640px"><el-form label-width="90px">
        <el-form-item label="活动名称"><el-input v-model="form.name"></el-input></el-form-item>
        <el-form-item label="城市"><el-select v-model="form.city" placeholder="请选择">
          <el-option v-for="[value, label] in CITIES" :key="value" :value="value" :label="label"></el-option></el-select></el-form-item>
        <el-form-item label="大区"><el-cascader v-model="form.region" :options="REGIONS"></el-cascader></el-form-item>
        <el-form-item label="日期"><el-date-picker v-model="form.date" value-format="YYYY-MM-DD" placeholder="选择日期"></el-date-picker></el-form-item>
        <el-form-item label="线上活动"><el-switch v-model="form.online"></el-switch></el-form-item>
        <el-form-item label="性质"><el-checkbox-group v-model="form.kinds">
          <el-checkbox value="培训">培训</el-checkbox><el-checkbox value="团建">团建</el-checkbox></el-checkbox-group></el-form-item>
        <el-form-item label="费用"><el-radio-group v-model="form.payer">
          <el-radio value="公司">公司</el-radio><el-radio value="个人">个人</el-radio></el-radio-group></el-form-item>
        <el-form-item><el-button type="primary" @click="result = '登记成功：' + JSON.stringify(form)">登记</el-button></el-form-item>
      </el-form><output>{{ result }}</output></div>
      <script>${DATA}
      const form = { name: '', city: '', region: [], date: '', online: false, kinds: [], payer: '' };
      Vue.createApp({ data: () => ({ CITIES, REGIONS, form, result: '' }) }).use(ElementPlus, { locale: ElementPlusLocaleZhCn }).mount('#app');</script>`,
  },
  editor: {
    title: '写文章（TinyMCE）',
    // TinyMCE finds its theme, skins and plugins relative to its own script address, so these also
    // come through the libraries route. The text is read from the editor, not from the textarea it
    // replaces. getContent returns HTML, and setting it as textContent shows the tags as text.
    body: () => `${script('tinymce/tinymce.min.js')}
      <p><label>标题 <input id="title" value="季度总结"></label></p><textarea id="article"></textarea>
      <p><button id="publish">发布</button></p><output></output>
      <script>tinymce.init({ selector: '#article', license_key: 'gpl', promotion: false, plugins: 'lists link table' });
      document.querySelector('#publish').onclick = () => {
        document.querySelector('output').textContent = '已发布：' + document.querySelector('#title').value + tinymce.activeEditor.getContent();
      };</script>`,
  },
  grid: {
    title: '在线表格（Handsontable）',
    // Handsontable also reports the initial loading through afterChange, while the constructor is
    // still running. The check for loadData skips show then, because reading the grid constant
    // before its assignment would throw. Later changes print the whole table, not only the changed
    // cell. The rows are new arrays made from the first six people.
    body: () => `${style('handsontable/dist/handsontable.full.min.css')}${script('handsontable/dist/handsontable.full.min.js')}
      <div id="grid"></div><output></output>
      <script>${DATA}
      const show = () => { document.querySelector('output').textContent = JSON.stringify(grid.getData()); };
      const data = PEOPLE.slice(0, 6).map(({ name, department, amount }) => [name, department, amount]);
      const grid = new Handsontable(document.querySelector('#grid'),
        { data, colHeaders: ['姓名', '部门', '金额'], rowHeaders: true, contextMenu: true, afterChange: (_, source) => source === 'loadData' || show() });
      </script>`,
  },
  todo: {
    title: '待办事项（TodoMVC）',
    body: () => `${style('todomvc-app-css/index.css')}${script('vue/dist/vue.global.prod.js')}
      <section class="todoapp" id="app"><header class="header"><h1>待办</h1>
        <input class="new-todo" placeholder="要做什么？" v-model="text" @keyup.enter="add"></header>
        <section class="main"><input id="toggle-all" class="toggle-all" type="checkbox" @change="toggleAll"><label for="toggle-all">全部完成</label>
        <ul class="todo-list"><li v-for="todo in todos" :key="todo.title" :class="{ completed: todo.done }"><div class="view">
          <input class="toggle" type="checkbox" v-model="todo.done"><label>{{ todo.title }}</label>
          <button class="destroy" @click="todos = todos.filter((each) => each !== todo)"></button></div></li></ul></section>
        <footer class="footer"><span class="todo-count">还剩 {{ todos.filter((todo) => !todo.done).length }} 项</span></footer></section>
      <script>Vue.createApp({
        data: () => ({ text: '', todos: ['订会议室', '写周报', '买咖啡'].map((title) => ({ title, done: false })) }),
        methods: {
          add() { this.todos.push({ title: this.text, done: false }); this.text = ''; },
          toggleAll({ target }) { for (const todo of this.todos) todo.done = target.checked; },
        },
      }).mount('#app');</script>`,
  },
};
