// Made from src/ui/shell/theme/boot by print-boot-theme.ts.
// @ts-nocheck
// prettier-ignore
;(function() {
	function isRecord(value) {
		return typeof value === "object" && value !== null && !Array.isArray(value);
	}
	// Unreadable text gives `undefined` instead of an exception, so callers need only check the
	// shape of what comes back.
	function parseJson(text) {
		if (text === "") return void 0;
		try {
			return JSON.parse(text);
		} catch {
			return;
		}
	}
	var storageKey = "orvane.startingLine";
	function readStartingLine() {
		const stored = parseJson(localStorage.getItem(storageKey) ?? "");
		if (!isRecord(stored)) return void 0;
		const { locale, text, newTask } = stored;
		if (typeof locale !== "string" || typeof text !== "string" || typeof newTask !== "string") return void 0;
		return {
			locale,
			text,
			newTask
		};
	}
	var isThemeId = (text) => /^[a-z0-9]+(?:-[a-z0-9]+)*$/.test(text);
	var builtInPolarities = {
		midnight: "dark",
		dark: "dark",
		light: "light"
	};
	// `hasOwn` matters because an inherited name such as `constructor` also passes as a theme id.
	var findBuiltInPolarity = (id) => Object.hasOwn(builtInPolarities, id) ? builtInPolarities[id] : void 0;
	var isPolarity = (text) => text === "dark" || text === "light";
	var isShortThemeId = (text) => typeof text === "string" && text.length <= 64 && isThemeId(text);
	// Picks a slot by polarity, then the theme in it. With `themeMode` "light" and `themeLight`
	// "solar", "solar" is used only if its blob is found and is light; otherwise the built-in
	// "light" is.
	function chooseTheme({ themeMode, themeDark, themeLight }, isSystemDark, findPolarity) {
		const slots = {
			dark: isShortThemeId(themeDark) ? themeDark : "dark",
			light: isShortThemeId(themeLight) ? themeLight : "light"
		};
		let appearance = isPolarity(themeMode) ? themeMode : void 0;
		// As a mode, "midnight" means dark, and it fills the dark slot only when `themeDark` holds
		// no valid id: with "ocean" stored there, "ocean" wins.
		if (themeMode === "midnight") {
			appearance = "dark";
			if (!isShortThemeId(themeDark)) slots.dark = "midnight";
		} else if (!appearance && themeMode !== "system" && isShortThemeId(themeMode)) {
			// A mode that is itself a theme id takes the slot of its own polarity. Without a blob
			// the polarity is unknown, and the system's setting decides.
			appearance = findPolarity(themeMode);
			if (appearance) slots[appearance] = themeMode;
		}
		const polarity = appearance ?? (isSystemDark() ? "dark" : "light");
		const id = slots[polarity];
		// A theme in the wrong slot gives way to the built-in one named after the polarity:
		// "midnight" as `themeLight` ends as "light".
		return {
			id: (findBuiltInPolarity(id) ?? findPolarity(id)) === polarity ? id : polarity,
			polarity
		};
	}
	// Gives `undefined` when the address names no valid theme, which hands the choice to
	// `chooseTheme`. A built-in theme keeps its own polarity, whatever `themePolarity` says.
	function chooseAddressTheme(address, findPolarity) {
		const id = address.get("theme");
		if (!isShortThemeId(id)) return void 0;
		const builtIn = findBuiltInPolarity(id);
		if (builtIn) return {
			id,
			polarity: builtIn
		};
		const asked = address.get("themePolarity");
		const known = findPolarity(id);
		// The asked polarity beats the blob's: a dark "ocean" asked for as light ends as the
		// built-in "light". With neither known, the result is "dark".
		const polarity = isPolarity(asked) ? asked : known ?? "dark";
		return {
			id: known === polarity ? id : polarity,
			polarity
		};
	}
	var themeBlobsKey = "themeBlobs";
	var bootVariables = {
		bg: "--boot-bg",
		fg: "--boot-fg",
		accent: "--boot-accent",
		accentHead: "--boot-accent-head"
	};
	var maxVariables = 300;
	var maxBlobLength = 32768;
	var variableName = /^[a-z0-9-]+$/;
	// Takes three plain numbers or one `var(--name)`, each with an optional alpha: `12 34.5 .6 /
	// .5` passes, `red` doesn't.
	var variableValue = /^(?:(?:\d+(?:\.\d+)?|\.\d+)(?: (?:\d+(?:\.\d+)?|\.\d+)){2}|var\(--[a-z0-9-]+\))(?: \/ (?:\d+(?:\.\d+)?|\.\d+))?$/;
	var isVariableValue = (value) => typeof value === "string" && variableValue.test(value);
	// Stored data must pass here before it reaches the page's styles. The key count together with
	// the check of each of the five fields rules out extra keys. The last limit counts characters
	// of JSON, not bytes.
	function isBootThemeBlob(value) {
		return isRecord(value) && Object.keys(value).length === 5 && value.v === 1 && isShortThemeId(value.id) && (value.baseClass === null || value.baseClass === "dark" || value.baseClass === "light") && isRecord(value.vars) && Object.keys(value.vars).length <= maxVariables && Object.entries(value.vars).every(([name, text]) => variableName.test(name) && isVariableValue(text)) && isRecord(value.boot) && Object.keys(value.boot).length === Object.keys(bootVariables).length && Object.keys(bootVariables).every((key) => isVariableValue(value.boot[key])) && JSON.stringify(value).length <= maxBlobLength;
	}
	function blobFrom(stored, id) {
		const blobs = parseJson(stored || "null");
		const blob = isRecord(blobs) && Object.hasOwn(blobs, id) ? blobs[id] : void 0;
		return isBootThemeBlob(blob) && blob.id === id ? blob : void 0;
	}
	// A `baseClass` of `null` counts as dark; without a blob the result is `undefined`.
	var blobPolarity = (blob) => blob && (blob.baseClass === "light" ? "light" : "dark");
	var settingKeys = [
		"themeMode",
		"themeDark",
		"themeLight"
	];
	function paintFirstFrame() {
		const root = document.documentElement;
		const address = new URLSearchParams(location.search);
		const mode = address.get("mode");
		if (mode === "launcher") root.classList.add("launcher-mode");
		if (mode === "devtools") root.classList.add("devtools-mode");
		if (/^#\/(?:settings-window|file-window|changes\/[^/?#]+)(?:[?#]|$)/.test(location.hash)) root.classList.add("overlay-window-mode");
		const host = window.__native?.window;
		const hostData = readHostData(host);
		if (hostData) copyToStorage(hostData);
		// Host values win key by key; a setting that the host lacks is read from storage.
		const read = (key) => {
			const value = hostData?.[key];
			return typeof value === "string" ? value : localStorage.getItem(key);
		};
		const findBlob = (id) => {
			const fromHost = hostData?.[themeBlobsKey];
			return (typeof fromHost === "string" ? blobFrom(fromHost, id) : void 0) ?? blobFrom(localStorage.getItem("themeBlobs"), id);
		};
		const findPolarity = (id) => blobPolarity(findBlob(id));
		// When the host can answer, the media query isn't asked, and anything but `true` means
		// light.
		const isSystemDark = () => host?.getSystemDark ? host.getSystemDark() === true : matchMedia("(prefers-color-scheme: dark)").matches;
		const { id, polarity } = chooseAddressTheme(address, findPolarity) ?? chooseTheme(Object.fromEntries(settingKeys.map((key) => [key, read(key)])), isSystemDark, findPolarity);
		// Midnight gets neither a class nor variables on the root.
		if (id === "midnight") return;
		// A theme that isn't built in keeps its id only when its blob was found, so the class
		// added without a blob is "dark" or "light".
		const blob = findBuiltInPolarity(id) ? void 0 : findBlob(id);
		if (blob) paint(root, blob);
		else root.classList.add(polarity);
	}
	function translateStartingLine() {
		const line = readStartingLine();
		if (!line) return;
		// `JSON.stringify` puts the text in quotes and escapes those inside, so that the property
		// holds a string.
		document.documentElement.style.setProperty("--new-task", JSON.stringify(line.newTask));
		const show = () => {
			const element = document.querySelector(".boot-line");
			if (element) Object.assign(element, {
				lang: line.locale,
				textContent: line.text
			});
		};
		// While the document is loading, the next change is to `interactive`, when the body has
		// been parsed and the element can be found. `once` skips the change to `complete`.
		document.addEventListener("readystatechange", show, { once: true });
	}
	function readHostData(host) {
		try {
			const data = host?.getThemeBoot?.();
			return isRecord(data) ? data : void 0;
		} catch {
			return;
		}
	}
	function copyToStorage(hostData) {
		try {
			for (const key of settingKeys) if (typeof hostData[key] === "string") localStorage.setItem(key, hostData[key]);
			const hostBlobs = hostData[themeBlobsKey];
			if (typeof hostBlobs !== "string") return;
			const stored = parseJson(localStorage.getItem("themeBlobs") ?? "");
			// Host blobs replace stored ones of the same id and the others stay. If the host's
			// text can't be parsed, the exception leaves the stored blobs as they were.
			const blobs = {
				...isRecord(stored) ? stored : {},
				...JSON.parse(hostBlobs)
			};
			localStorage.setItem(themeBlobsKey, JSON.stringify(blobs));
		} catch {}
	}
	function paint(root, { baseClass, vars, boot }) {
		if (baseClass) root.classList.add(baseClass);
		for (const [token, value] of Object.entries(vars)) root.style.setProperty(`--${token}`, value);
		for (const key of [
			"bg",
			"fg",
			"accent",
			"accentHead"
		]) root.style.setProperty(bootVariables[key], boot[key]);
	}
	try {
		paintFirstFrame();
		translateStartingLine();
	} catch {}
})()
